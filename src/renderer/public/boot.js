// Runs before the page's first paint: the theme, and the splash of the main window.
const query = new URLSearchParams(location.search);
if (query.has("theme")) document.documentElement.dataset.theme = query.get("theme");
if (query.get("bootSplash") !== "1") document.documentElement.classList.add("no-boot-splash");

const lines = ["Mapping your code universe...", "Waking the agents...", "Sharpening the cursor..."];
addEventListener("DOMContentLoaded", () => {
  const message = document.getElementById("boot-splash-message");
  if (message) message.textContent = lines[Math.floor(Math.random() * lines.length)];
});

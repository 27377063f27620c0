// Runs before the page's first paint: the theme, and the splash of the main window.
const query = new URLSearchParams(location.search);
if (query.has("theme")) document.documentElement.dataset.theme = query.get("theme");
const hasSplash = query.get("bootSplash") === "1";
if (!hasSplash) document.documentElement.classList.add("no-boot-splash");

const lines = ["Mapping your code universe...", "Waking the agents...", "Sharpening the cursor..."];
addEventListener("DOMContentLoaded", () => {
  if (!hasSplash) document.getElementById("boot-splash").remove();
  else document.getElementById("boot-splash-message").textContent = lines[Math.floor(Math.random() * lines.length)];
});

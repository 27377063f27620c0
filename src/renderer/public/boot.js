// Runs before the page is painted, so it stands alone: pages of ours run no script that is written into them.
const query = new URLSearchParams(location.search);
const page = document.documentElement;
if (query.has("theme")) page.dataset.theme = query.get("theme");
if (query.get("bootSplash") !== "1") page.classList.add("no-boot-splash");

document.addEventListener("DOMContentLoaded", () => {
  const lines = ["Mapping your code universe...", "Waking the agents...", "Sharpening the cursor..."];
  const message = document.getElementById("boot-splash-message");
  if (message) message.textContent = lines[Math.floor(Math.random() * lines.length)];
});

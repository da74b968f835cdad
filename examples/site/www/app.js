const form = document.querySelector("form");
const button = form.querySelector("button");
const statusLine = document.querySelector("#status");

function item(note) {
  const time = document.createElement("time");
  time.textContent = note.written;
  const line = document.createElement("li");
  line.append(note.text, time);
  return line;
}

const live = new WebSocket(`${location.origin.replace("http", "ws")}/live`);
live.onmessage = (event) => {
  document.querySelector("#notes").prepend(...JSON.parse(event.data).map(item));
};
// It closes when a new version of the site serves, when the server stops, and when the computer has
// slept. The page then comes back with all that it has missed, but not in the middle of a note.
live.onopen = () => (live.onclose = () => setTimeout(comeBack, 200));

async function comeBack() {
  try {
    await fetch("/app.js", { method: "HEAD", cache: "no-store" });
    statusLine.textContent = "";
    if (!form.elements.text.value) return location.reload();
  } catch {
    statusLine.textContent = "The server has gone.";
  }
  setTimeout(comeBack, 1000);
}

form.addEventListener("submit", async (event) => {
  event.preventDefault();
  button.disabled = true; // Or an impatient visitor would say it twice.
  try {
    const body = JSON.stringify({ text: form.elements.text.value });
    const response = await fetch("/api/notes", { method: "POST", body });
    if (!response.ok) throw new Error(await response.text());
    form.reset();
    statusLine.textContent = "";
  } catch (error) {
    statusLine.textContent = `That did not work: ${error.message}`;
  }
  button.disabled = false;
});

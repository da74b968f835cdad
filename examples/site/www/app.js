const form = document.querySelector("form");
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
  const message = JSON.parse(event.data);
  if (message === "reload") setTimeout(() => location.reload(), 200);
  else document.querySelector("#notes").prepend(...message.map(item));
};
live.onclose = () => (statusLine.textContent = "The server has gone.");

form.addEventListener("submit", async (event) => {
  event.preventDefault();
  try {
    const body = JSON.stringify({ text: form.elements.text.value });
    const response = await fetch("/api/notes", { method: "POST", body });
    if (!response.ok) throw new Error(await response.text());
    form.reset();
    statusLine.textContent = "";
  } catch (error) {
    statusLine.textContent = `That did not work: ${error.message}`;
  }
});

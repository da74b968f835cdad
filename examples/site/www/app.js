const form = document.querySelector("form");
const statusLine = document.querySelector("#status");

function item(note) {
  const time = document.createElement("time");
  time.textContent = new Date(note.written).toLocaleString();
  const line = document.createElement("li");
  line.append(note.text, time);
  return line;
}

async function show(options) {
  try {
    const response = await fetch("/api/notes", options);
    const answer = await response.json();
    if (!response.ok) throw new Error(answer.error);
    document.querySelector("#notes").replaceChildren(...answer.map(item));
    statusLine.textContent = answer.length ? "" : "No notes yet.";
    form.reset();
  } catch (error) {
    statusLine.textContent = `That did not work: ${error.message}`;
  }
}

form.addEventListener("submit", (event) => {
  event.preventDefault();
  show({ method: "POST", body: JSON.stringify({ text: form.elements.text.value }) });
});
show();

const [members, file, status] = ["members", "file", "status"].map((id) => document.getElementById(id));

async function show() {
  for (const { id, name } of await (await fetch("/members/list")).json()) {
    const picture = new Image();
    picture.src = `/members/pictures/${id}.png`;
    picture.onerror = () => picture.remove(); // Not all have one.
    const item = document.createElement("li");
    item.append(picture, name);
    members.append(item);
  }
}

file.onchange = async () => {
  const answer = await fetch("/members/picture", { method: "POST", body: file.files[0] });
  if (answer.ok) location.reload();
  else status.textContent = answer.status === 413 ? "That is too large." : await answer.text();
};

show();

/** Whole sentences, joined into lines that the voice takes at once. */
export function speechLines(text: string, longest = 300): string[] {
  const lines: string[] = [];
  let line = '';
  const endLine = () => {
    if (line) lines.push(line);
    line = '';
  };
  for (let sentence of text.trim().split(/(?<=[.!?…])\s+/)) {
    while (sentence.length > longest) {
      const blank = sentence.lastIndexOf(' ', longest);
      const cut = blank > longest / 2 ? blank : longest;
      endLine();
      lines.push(sentence.slice(0, cut).trim());
      sentence = sentence.slice(cut).trim();
    }
    if (line.length + 1 + sentence.length > longest) endLine();
    line = `${line} ${sentence}`.trim();
  }
  endLine();
  return lines.length > 0 ? lines : [text];
}

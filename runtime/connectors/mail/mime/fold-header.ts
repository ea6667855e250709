const maxLine = 78;

/** Broken before words, so that unfolding gives the value back; a line never holds white space alone. */
export function foldHeader(name: string, value: string): string {
  const lines: string[] = [];
  let line = `${name}:`;
  let hasWord = false;
  for (const word of value.trim().split(/(?<=\S)(?= )/)) {
    const piece = word.startsWith(' ') ? word : ` ${word}`;
    if (hasWord && line.length + piece.length > maxLine) {
      lines.push(line);
      line = '';
    }
    line += piece;
    hasWord = true;
  }
  return [...lines, line].join('\r\n');
}

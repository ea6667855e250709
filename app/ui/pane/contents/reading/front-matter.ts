/** Markdown would read a file's metadata as a rule and a heading. */
export function frontMatterAsFence(text: string): string {
  const [block, matter = ''] = /^\uFEFF?---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)??---[ \t]*(?:\r?\n|$)/.exec(text) ?? [];
  if (!block) return text;
  const longest = (matter.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2);
  const fence = '`'.repeat(longest + 1);
  return `${fence}yaml\n${matter}\n${fence}\n\n${text.slice(block.length)}`;
}

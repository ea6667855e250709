/** Comments are notes for whoever edits the file; they never reach a model. */
export function cleanPromptText(text: string): string {
  const plain = text.replace(/\r\n?/g, '\n');
  // Each opening after the last closing mark would be searched to the end of the text in vain.
  const end = plain.lastIndexOf('-->') + '-->'.length;
  return (plain.slice(0, end).replace(/<!--.*?-->/gs, '') + plain.slice(end)).trim();
}

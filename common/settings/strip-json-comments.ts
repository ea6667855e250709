/** A string (up to the line's end when it is not closed), a line comment, a block comment, or a comma. */
const token = /"(?:[^"\\\n]|\\.)*"?|\/\/[^\r\n]*|\/\*[\s\S]*?(?:\*\/|$)|,(?=[ \t\r\n]*[}\]])/g;

/** Plain JSON from JSON with comments and trailing commas. */
export function stripJsonComments(text: string): string {
  // The second pass finds the trailing commas that had a comment behind them.
  return blankOut(blankOut(text));
}

function blankOut(text: string): string {
  return text.replace(token, (found) => (found.startsWith('"') ? found : found.startsWith('//') ? '' : ' '));
}

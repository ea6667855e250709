// Both match strings too, up to the line's end when one is not closed, so that nothing inside a string is touched.
const stringOrComment = /"(?:[^"\\\n]+|\\.)*"?|\/\/[^\r\n]*|\/\*[\s\S]*?(?:\*\/|$)/g;
const stringOrTrailingComma = /"(?:[^"\\\n]+|\\.)*"?|,(?=[ \t\r\n]*[}\]])/g;

/** Plain JSON from JSON with comments and trailing commas. */
export function stripJsonComments(text: string): string {
  return text.replace(stringOrComment, blankOut).replace(stringOrTrailingComma, blankOut);
}

function blankOut(found: string): string {
  if (found.startsWith('"')) return found;
  return found.startsWith('//') ? '' : ' ';
}

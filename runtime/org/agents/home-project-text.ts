/** What a question says of it. */
export function homeProjectText(home: string): string {
  return `An agent's turns would start in ${home}, and the instructions and skills there would enter its prompt.`;
}

import { errorText } from '../../../common/errors.ts';

const maxReasonLength = 80;

/** Why a text is not JSON, and where. A parser message that quotes the text is withheld: the file may hold secrets. */
export function jsonProblem(error: unknown): string {
  const message = errorText(error);
  const [reason = ''] = message.split(' in JSON');
  const said = reason && !reason.includes('"') && reason.length <= maxReasonLength ? reason : 'not valid JSON';
  const [, line, column] = /line (\d+) column (\d+)/.exec(message) ?? [];
  if (line) return `${said} (line ${line}, column ${column})`;
  const [, position] = /at position (\d+)/.exec(message) ?? [];
  return position ? `${said} (at character ${position})` : said;
}

import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { shellQuoted } from '../../ot/launcher-texts.ts';
import type { Adb } from './adb.ts';

const longestText = 2000;
/** Android starts a program for each command. */
const commandMs = 2 * secondMs;

/** Nothing is typed of a text that cannot be typed whole. */
export async function typeOnPhone(adb: Adb, pick: () => Promise<string>, text: string, signal?: AbortSignal) {
  if (!text) throwBadRequest('Nothing to type.');
  if (text.length > longestText) throwBadRequest(`Type at most ${longestText} characters at once.`);
  const lines = text.split(/\r?\n/);
  if (!lines.every((line) => /^[ -~]*$/.test(line))) {
    throwBadRequest(
      'Phone typing over ADB supports plain ASCII text only; nothing was typed. Other characters work on a phone with the Tamsel app.',
    );
  }
  const commands = lines.flatMap((line, at) => [...(at > 0 ? ['input keyevent KEYCODE_ENTER'] : []), ...typing(line)]);
  if (commands.length === 0) return;
  const serial = await pick();
  const script = commands.map((command) => `${command} && echo typed || exit 1`).join('\n');
  const timeoutMs = 20 * secondMs + commands.length * commandMs;
  const { code, stdout } = await adb.privateShell(serial, script, { timeoutMs, allowFailure: true, signal });
  const typed = stdout.match(/^typed\r?$/gm)?.length ?? 0;
  if (code === 0 && typed === commands.length) return;
  throw new OstrelError(
    'unknown_effect',
    `The phone stopped taking the text: ${typed} of ${commands.length} pieces were typed, and the next may have been in part. I look at the field (phone.ui_tree) before I type the rest.`,
  );
}

/** Android takes "%s" for a blank, so the two letters go apart where they are meant. */
function typing(line: string): string[] {
  const pieces = line.split(/(?<=%)(?=s)/).filter(Boolean);
  return pieces.map((piece) => `input text ${shellQuoted(piece.replaceAll(' ', '%s'))}`);
}

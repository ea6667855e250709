import type { SideStep } from '../../../common/browser/side-request.ts';
import { SideError } from '../session/side-error.ts';
import { changedError } from './as-agreed.ts';
import { openDialogText } from './dialog-text.ts';
import { type Hand, PageAsks } from './hand.ts';
import { answerOfKey, type KeyCombo, keyEvents, parseKeyCombo } from './keys.ts';

const oddKeyMs = 12;

export function readCombo(key: string): KeyCombo {
  const combo = parseKeyCombo(key);
  if (combo) return combo;
  const known = 'use names like Enter, Tab, Escape, ArrowDown, Backspace, Control+A, or one character';
  throw new SideError(`Unknown key ${JSON.stringify(key)} (${known}).`);
}

export async function pressKeys(hand: Hand, combo: KeyCombo): Promise<void> {
  const answers = keyEvents(combo).map((event) => hand.key(event));
  hand.isDone = true;
  await hand.until(Promise.all(answers));
}

/** Enter and Escape answer what the page asks in a window of its own. */
export async function answerDialog(hand: Hand, combo: KeyCombo, { asks }: Pick<SideStep, 'asks'>): Promise<void> {
  const { tab } = hand;
  const accept = answerOfKey(combo);
  if (!tab.dialog) return;
  const { type, message } = tab.dialog;
  if (accept === undefined) {
    throw new SideError(`A ${type} dialog is open – press Enter to accept or Escape to dismiss it.`);
  }
  const shown = [message, tab.hidden.redact(message, tab.cdp.mainUrl)];
  if (accept && asks !== undefined && !shown.includes(asks)) throw changedError({ name: asks }, { name: message });
  try {
    await tab.cdp.raw('Page.handleJavaScriptDialog', { accept });
  } catch (error) {
    if (error instanceof SideError) throw error;
    throw new SideError('Somebody else answered the dialog meanwhile – take a new snapshot.');
  }
  tab.dialog = undefined;
}

/** Letter by letter, for what is no text field. */
export async function typeKeys(hand: Hand, text: string): Promise<void> {
  const characters = [...text];
  let sent = 0;
  try {
    for (const character of characters) {
      const answers = eventsOf(character).map((event) => hand.key(event));
      sent++;
      hand.isDone = sent === characters.length;
      await hand.until(Promise.all(answers));
      const isOdd = /[^\S \n]/.test(character);
      if (isOdd && hand.context.motion !== 'instant') await hand.rest(oddKeyMs);
    }
  } catch (error) {
    throw sent === 0 || hand.isDone ? error : brokenOff(hand, error, `${sent} of ${characters.length}`);
  }
}

function eventsOf(character: string) {
  const combo = parseKeyCombo(character === ' ' ? 'Space' : character === '\n' ? 'Enter' : character);
  if (combo) return keyEvents(combo);
  return [
    { type: 'keyDown', key: character, text: character, unmodifiedText: character },
    { type: 'keyUp', key: character },
  ];
}

function brokenOff({ tab }: Hand, error: unknown, typed: string): unknown {
  const isPerson = error instanceof SideError && error.personActive;
  if (!isPerson && !(error instanceof PageAsks)) return error;
  const dialog = tab.dialog ? openDialogText(tab.dialog) : 'The page asked something meanwhile.';
  const why = isPerson ? 'The person used this tab meanwhile.' : dialog;
  return new SideError(`Only ${typed} characters were typed. ${why} Take a snapshot first.`, {
    personActive: isPerson,
  });
}

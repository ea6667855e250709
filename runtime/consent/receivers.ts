import type { FilledField } from '../../common/browser/element-facts.ts';
import { normalizeLabel } from './label-words.ts';
import { type StepFacts, shownFields } from './step-facts.ts';

const receiverLabel =
  /^(?:(?:mail |send |senden )?(?:to|an)|b?cc|kopie|blindkopie|recipients?|empfänger(?:in|innen)?|phone(?: number)?|telefon(?:nummer)?)$/u;
const senderLabel = /^(?:from|von|sender|absender(?:in)?|reply to|antwort an|account|konto)(?!\p{L})/u;
/** One or more, with or without the names that belong to them. */
const addresses = /^(?:[^@\n]*[^\s@<,;]+@[^\s@>,;]+\.\p{L}{2,}>?[\s,;]*)+$/u;
const longestList = 2000;

/** Whom a message goes to, as the fields around its text say. */
export function receiversIn(facts: Pick<StepFacts, 'fields' | 'pageFields' | 'unseen'>): string[] {
  const named = [...shownFields(facts), ...(facts.unseen ?? [])].filter(isReceiver);
  return [...new Set(named.map(({ value }) => value.trim()))];
}

function isReceiver({ label, value, file }: FilledField): boolean {
  const name = normalizeLabel(label);
  if (file || !value.trim() || value.length > longestList || senderLabel.test(name)) return false;
  return receiverLabel.test(name) || addresses.test(value);
}

// What a person reads before a step that sends, publishes or pays.

import type { FilledField } from '../../common/browser/element-facts.ts';
import { priceRules } from '../../common/browser/price-words.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { normalizeLabel } from './label-words.ts';
import { type CommitCapability, type StepFacts, type StepVerdict, shownFields } from './step-facts.ts';
import { showsAmount } from './way-to-pay.ts';

const verbs: Record<CommitCapability, string> = {
  message: 'send a message',
  publish: 'publish a post',
  money: 'pay or order',
};

const amounts = new RegExp(
  String.raw`(?:${priceRules.currency})\s?\d[\d.,]*|\d[\d.,]*-?\s?(?:${priceRules.currency})`,
  'giu',
);

const receiverLabel =
  /^(?:(?:mail |send |senden )?(?:to|an)|b?cc|kopie|blindkopie|recipients?|empfänger(?:in|innen)?|phone(?: number)?|telefon(?:nummer)?)$/u;
const senderLabel = /^(?:from|von|sender|absender(?:in)?|reply to|antwort an|account|konto)(?!\p{L})/u;
/** One or more, with or without the names that belong to them. */
const addresses = /^(?:[^@\n]*[^\s@<,;]+@[^\s@>,;]+\.\p{L}{2,}>?[\s,;]*)+$/u;
const longestList = 2000;

/** In one line: what is done where, and what it comes to. */
export function questionSummary(facts: StepFacts, verdict: StepVerdict, capability: CommitCapability): string {
  const { where, url = '' } = facts;
  const place = where ?? `Browser on ${tryParseUrl(url)?.hostname || 'a page'}`;
  const isPlain = isSure(verdict) && !facts.asks;
  const effect = `${isSure(verdict) ? 'would' : 'may'} ${verbs[capability]}`;
  const total = capability === 'money' && totalOf(facts);
  const more = [total && `– ${total}`, !isPlain && `(${verdict.reason})`];
  return [`${place}:`, pressOf(facts), effect, ...more].filter(Boolean).join(' ');
}

/** The question itself, for a person who knows nothing of pages and buttons: "pay 16.50 € at shop.example". */
export function stepWish(facts: StepFacts, verdict: StepVerdict, capability: CommitCapability): string {
  const { where, seller, url = '' } = facts;
  const place = seller ?? where ?? (tryParseUrl(url)?.hostname || 'a page');
  const at = where ? `in ${place}` : `at ${place}`;
  const may = `${pressOf(facts)} ${at}, which may`;
  if (facts.asks || (capability !== 'money' && !isSure(verdict)))
    return `${may} ${verbs[capability]} (${verdict.reason})`;
  const receivers = where && capability === 'message' ? receiversIn(facts).join(', ') : '';
  if (capability !== 'money') return `${verbs[capability]}${receivers && ` to ${firstChars(receivers, 200)}`} ${at}`;
  const total = totalOf(facts);
  const [amount, other] = total?.match(amounts) ?? [];
  // Which of two amounts is to be paid, the person reads for themselves.
  const known = amount && !other ? `pay ${amount.trim()}` : undefined;
  if (!isSure(verdict)) return `${may} ${known ?? verbs.money}`;
  return known ? `${known} ${at}` : `pay or order ${at}${total ? ` – ${total}` : ''}`;
}

function isSure({ kind, unsure }: StepVerdict): boolean {
  return kind !== 'unclear' && !unsure;
}

function pressOf({ action, key, name = '', shown = '', files = [] }: StepFacts): string {
  const letters = (text: string) => normalizeLabel(text).replaceAll(' ', '');
  const what = [
    action.replaceAll('_', ' '),
    action === 'press' && key,
    name && `"${firstChars(name, 60)}"`,
    !letters(name).includes(letters(shown)) && `(it shows "${firstChars(shown, 60)}")`,
    files.length > 0 && `with ${files.join(', ')}`,
  ];
  return what.filter(Boolean).join(' ');
}

function totalOf({ cart = [], unseenCart = [] }: StepFacts): string | undefined {
  return [...unseenCart, ...cart].findLast((line) => new RegExp(priceRules.total, 'iu').test(line));
}

/** The whole of what goes out, and to whom. Only our own words begin a line at its edge. */
export function questionText(facts: StepFacts, capability: CommitCapability, typed: string): string {
  const {
    where,
    title,
    nearbyText,
    asks,
    files = [],
    cart = [],
    frames = [],
    unseen = [],
    unseenCart = [],
    isCut,
    isLetter,
    unread,
  } = facts;
  const surface = where ? 'screen' : 'page';
  const isMoney = capability === 'money';
  const isWhole = frames.every(({ text }) => text !== null);
  const isUnaddressed = capability === 'message' && (isLetter || unread) && receiversIn(facts).length === 0;
  const parts: [head: string, text: string | undefined][] = [
    [where ? 'Where' : 'Page', placeOfStep(facts)],
    ['Its title', title],
    ['The step', pressOf(facts)],
    ['There', isMoney ? undefined : nearbyText],
    ['The page asks', asks],
    [`To pay, as the ${surface} shows it`, isMoney ? cart.join('\n') : undefined],
    [
      'To pay',
      isMoney && !showsAmount(facts)
        ? `the ${surface} ${isWhole ? 'shows no amount here' : 'has not loaded all that may say how much'}`
        : undefined,
    ],
    ['To whom', isUnaddressed ? 'could not be read here: look at the screen itself' : undefined],
    ['To pay, out of sight', isMoney ? unseenCart.join('\n') : undefined],
    ...shownFields(facts).map(fieldPart),
    ...unseen.map(fieldPart).map(([head, text]): [string, string] => [`Out of sight, ${head}`, text]),
    ['Out of sight', isCut && 'there is more, which could not be read: look at the screen itself'],
    ['Typed now', typed.trim()],
    ['Files', files.join('\n')],
  ];
  return parts.flatMap(([head, text]) => (text ? `${head}:${indented(text)}` : [])).join('\n');
}

function fieldPart({ label, value }: FilledField): [head: string, text: string] {
  return [`In "${label || 'a field without a name'}"`, value];
}

/** Many chats say only behind the "#" who is spoken to. */
export function placeOfStep({ where, url = '', address = '' }: StepFacts): string {
  return where ?? url + (tryParseUrl(address)?.hash ?? '');
}

function indented(text: string): string {
  const lines = text.split(/\r\n|[\r\n\u2028\u2029]/);
  return lines.length === 1 ? ` ${text}` : lines.map((line) => `\n  ${line}`).join('');
}

/** Whom a message goes to, as the fields around its text say. */
function receiversIn(facts: Pick<StepFacts, 'fields' | 'pageFields' | 'unseen'>): string[] {
  const named = [...shownFields(facts), ...(facts.unseen ?? [])].filter(isReceiver);
  return [...new Set(named.map(({ value }) => value.trim()))];
}

function isReceiver({ label, value, file }: FilledField): boolean {
  const name = normalizeLabel(label);
  if (file || !value.trim() || value.length > longestList || senderLabel.test(name)) return false;
  return receiverLabel.test(name) || addresses.test(value);
}

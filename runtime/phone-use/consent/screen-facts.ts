import type { ElementFacts, FilledField } from '../../../common/browser/element-facts.ts';
import { priceRules } from '../../../common/browser/price-words.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { messageFieldWords, normalizeLabel, postFieldWords, searchWords } from '../../consent/label-words.ts';
import type { PhoneNode, PhonePoint, PhoneTree } from '../phone-records.ts';

interface Step {
  /** Where the finger goes; without it, the step goes to whatever has the keyboard. */
  at?: PhonePoint;
  /** What is typed there. */
  typed?: string;
  /** Any text counts as one that may go out. */
  careful: boolean;
}

/** Words of a chat or a note, as against a name or a number. */
const shortText = 24;
const mostAround = 4000;
const mostCart = 40;
const rowHeight = 24;
const price = new RegExp(priceRules.price, 'iu');
const cardField = /(?:card|karten?)[ _-]?(?:number|nummer|nr|no)(?!\p{L})|(?<!\p{L})(?:cvc|cvv|iban)(?!\p{L})/iu;
const addressBar = /(?:url|address|location|omni)_?(?:bar|box)/i;

/** Apps whose answers anybody reads, by what their sites are called. */
const publicApps: Record<string, string> = {
  'com.twitter.android': 'x.com',
  'com.linkedin.android': 'linkedin.com',
  'com.facebook.katana': 'facebook.com',
  'com.instagram.android': 'instagram.com',
  'com.instagram.barcelona': 'threads.net',
  'com.reddit.frontpage': 'reddit.com',
  'com.google.android.youtube': 'youtube.com',
  'com.zhiliaoapp.musically': 'tiktok.com',
  'org.joinmastodon.android': 'mastodon.social',
  'xyz.blueskyweb.app': 'bsky.app',
};

/** What a step on the phone would touch, in the terms in which steps are judged; nothing where nothing is. */
export function screenFacts({ nodes }: PhoneTree, step: Step): ElementFacts | null {
  const pressed = step.at ? pressedAt(nodes, step.at) : nodes.findLast(({ focused }) => focused);
  if (!pressed) return null;
  const inner = nodes.filter((node) => node !== pressed && isInside(nodes, node, pressed));
  const words = [pressed.text, ...inner.flatMap(({ text, desc }) => [text, desc])];
  const touched = step.at && leafAt(inner, step.at);
  const name = pressed.desc || joined(words);
  const shown = touched?.text || touched?.desc || joined(words);
  const isField = roleOf(pressed) === 'textbox';
  const fields = nodes.flatMap((node) => filledField(node, { ...step, typed: node === pressed ? step.typed : '' }));
  const host = publicApps[pressed.pkg ?? ''];
  return {
    role: isField && isSearch(pressed) ? 'searchbox' : roleOf(pressed),
    name: isField ? labelOf(pressed) : name,
    ...(!isField && shown !== name && { shown }),
    claimsRole: true,
    url: host ? `https://${host}/` : '',
    address: '',
    title: '',
    loadedAt: 0,
    inForm: true,
    formHasPayment: nodes.some((node) => isTextField(node) && cardField.test(`${labelOf(node)} ${node.text ?? ''}`)),
    focusEditable: isField && !isSearch(pressed) && isWritten(pressed, `${pressed.text ?? ''}${step.typed ?? ''}`),
    nearbyText: joined(headOf(nodes)),
    around: firstChars(joined(nodes.filter((node) => !isTextField(node)).map(({ text }) => text)), mostAround),
    fields,
    cart: cartOf(nodes),
  };
}

/** The topmost element that takes the touch: later ones lie over earlier ones. */
function pressedAt(nodes: readonly PhoneNode[], at: PhonePoint): PhoneNode | undefined {
  const there = nodes.filter((node) => holds(node, at));
  return there.findLast(({ clickable }) => clickable) ?? there.at(-1);
}

function leafAt(nodes: readonly PhoneNode[], at: PhonePoint): PhoneNode | undefined {
  return nodes.findLast((node) => (node.text || node.desc) && holds(node, at));
}

function holds({ bounds }: PhoneNode, { x, y }: PhonePoint): boolean {
  return bounds !== undefined && x >= bounds[0] && y >= bounds[1] && x < bounds[2] && y < bounds[3];
}

function isInside(nodes: readonly PhoneNode[], node: PhoneNode, outer: PhoneNode): boolean {
  let { parent } = node;
  while (parent > outer.index) parent = nodes[parent]?.parent ?? -1;
  return parent === outer.index;
}

function roleOf(node: PhoneNode): string {
  const { cls = '', clickable } = node;
  if (isTextField(node)) return 'textbox';
  const known = /(CheckBox|RadioButton|Switch|SeekBar|Spinner)$/.exec(cls)?.[1] ?? '';
  const roles: Record<string, string> = {
    CheckBox: 'checkbox',
    RadioButton: 'radio',
    Switch: 'switch',
    SeekBar: 'slider',
    Spinner: 'combobox',
  };
  return roles[known] ?? (clickable || cls.endsWith('Button') ? 'button' : '');
}

function isTextField({ cls = '' }: PhoneNode): boolean {
  return /EditText|AutoCompleteTextView$/.test(cls);
}

/** A field's hint stands in its place only while it is empty. */
function labelOf({ desc, id = '' }: PhoneNode): string {
  return desc || id.replace(/^.*\//, '').replaceAll('_', ' ');
}

function isSearch(node: PhoneNode): boolean {
  return addressBar.test(node.id ?? '') || searchWords.test(normalizeLabel(`${labelOf(node)} ${node.id ?? ''}`));
}

function isWritten(node: PhoneNode, value: string): boolean {
  const label = normalizeLabel(`${labelOf(node)} ${value.length < shortText ? value : ''}`);
  const isText = value.length >= shortText || /\s\S+\s/.test(value) || value.includes('\n');
  return isText || messageFieldWords.test(label) || postFieldWords.test(label);
}

function filledField(node: PhoneNode, { typed = '', careful }: Step): FilledField[] {
  const value = node.text ?? '';
  if (!isTextField(node) || node.password || !(value || typed)) return [];
  const long = !isSearch(node) && (careful || isWritten(node, value + typed));
  return [{ label: labelOf(node), value, ...(long && { long }) }];
}

/** The title of a screen says whom a chat is with. */
function headOf(nodes: readonly PhoneNode[]): (string | undefined)[] {
  const texts = nodes.filter((node) => node.text && !isTextField(node));
  return texts.slice(0, 2).map(({ text }) => text);
}

/** The rows in which a price stands, as a person reads them. */
function cartOf(nodes: readonly PhoneNode[]): string[] {
  const rows = new Map<number, string[]>();
  for (const node of nodes) {
    if (!node.text || !node.bounds || isTextField(node)) continue;
    const middle = (node.bounds[1] + node.bounds[3]) / 2;
    const row = [...rows.keys()].find((top) => Math.abs(top - middle) < rowHeight) ?? middle;
    rows.set(row, [...(rows.get(row) ?? []), node.text]);
  }
  const lines = [...rows].sort(([one], [other]) => one - other).map(([, texts]) => joined(texts));
  return lines.filter((line) => price.test(line)).slice(0, mostCart);
}

function joined(texts: readonly (string | undefined)[]): string {
  return oneLine(texts.filter(Boolean).join(' '));
}

import type { ElementFacts, FilledField } from '../../../common/browser/element-facts.ts';
import { normalizeLabel, searchWords } from '../../consent/label-words.ts';
import { cardField, isWrittenText, joined, pricedRows, wordsAround } from '../../consent/screen-words.ts';
import type { PhoneNode, PhonePoint, PhoneTree } from '../phone-records.ts';

interface Step {
  /** Where the finger goes; without it, the step goes to whatever has the keyboard. */
  at?: PhonePoint;
  /** What is typed there. */
  typed?: string;
  /** Any text counts as one that may go out. */
  careful: boolean;
}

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
    around: wordsAround(nodes.filter((node) => !isTextField(node)).map(({ text }) => text)),
    fields,
    cart: pricedRows(
      nodes.flatMap((node) =>
        node.text && node.bounds && !isTextField(node)
          ? [{ text: node.text, top: node.bounds[1], bottom: node.bounds[3] }]
          : [],
      ),
    ),
  };
}

/** What the address bar of a browser says; nothing on any other screen. */
export function addressIn({ nodes }: Pick<PhoneTree, 'nodes'>): string | undefined {
  return nodes.find(({ id = '' }) => addressBar.test(id))?.text;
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
  return isWrittenText(labelOf(node), value);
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

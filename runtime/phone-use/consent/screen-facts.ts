import { normalizeLabel, pricePattern, terms } from '../../consent/label-words.ts';
import { type ScreenElement, screenPage } from '../../consent/screen-page.ts';
import { joined } from '../../consent/screen-words.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import { registrableDomain } from '../../net/sites.ts';
import type { PhoneNode, PhonePoint, PhoneTree } from '../phone-records.ts';
import { browserApp } from './refuse-own-app.ts';

interface Step {
  /** Where the finger goes; without it, the step goes to whatever has the keyboard. */
  at?: PhonePoint;
  /** What is typed there. */
  typed?: string;
  /** Any text counts as one that may go out. */
  careful: boolean;
  /** The screen that a dialog lies on. */
  behind: readonly PhoneNode[];
}

const addressBar = /(?:url|address|location|omni)_?(?:bar|box)/i;

/** They show letters of others, around which they have buttons of their own, as browsers do. */
const mailApp = /mail|outlook|\.gm$|k9|thunderbird/i;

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

/** What a step on the phone would touch, in the terms in which steps are judged. */
export function screenFacts({ nodes }: PhoneTree, { at, typed, careful, behind }: Step): Omit<StepFacts, 'action'> {
  const pressed = at ? pressedAt(nodes, at) : nodes.findLast(({ focused }) => focused);
  const app = pressed?.pkg ?? '';
  const readsMail = mailApp.test(app);
  const near =
    readsMail || browserApp.test(app) ? nodes.filter((node) => pageOf(nodes, node) === pageOf(nodes, pressed)) : nodes;
  const elements = new Map(near.map((node) => [node, readNode(node)]));
  const touched = pressed && elements.get(pressed);
  if (touched && isTextField(pressed) && !pressed.password) touched.typed = typed;
  const others = (readsMail ? [] : behind).map(readNode).filter(({ role }) => role !== 'button');
  const host = publicApps[app];
  return {
    ...(touched ? { ...namesOf(nodes, pressed, at), role: roleOf(pressed) } : { unread: true as const }),
    claimsRole: true,
    ...(pressed && isView(nodes, pressed) && { folds: true as const }),
    url: host ? `https://${host}/` : '',
    inForm: true,
    isLetter: readsMail,
    nearbyText: joined(headOf(nodes)),
    ...screenPage({ elements: [...elements.values(), ...others], touched, careful }),
  };
}

/** One in a row of an app's parts, of which one is always shown. */
function isView(nodes: readonly PhoneNode[], { parent, cls, bounds }: PhoneNode): boolean {
  const row = nodes.filter((node) => node.parent === parent && node.cls === cls && node.bounds?.[1] === bounds?.[1]);
  return row.length > 2 && row.some(({ selected }) => selected);
}

/** What the pressed element is called, and the words right under the finger. */
function namesOf(nodes: readonly PhoneNode[], pressed: PhoneNode, at?: PhonePoint): { name: string; shown?: string } {
  if (isTextField(pressed)) return { name: labelOf(pressed) };
  const inner = nodes.filter((node) => node !== pressed && isInside(nodes, node, pressed));
  const words = joined([pressed.text, ...inner.flatMap(({ text, desc }) => [text, desc])]);
  const touched = at && leafAt(inner, at);
  const name = pressed.desc || words;
  const shown = touched?.text || touched?.desc || words;
  return { name, ...(shown !== name && { shown }) };
}

function readNode(node: PhoneNode): ScreenElement {
  const { text, desc = '', cls = '', bounds, checked, password } = node;
  const place = bounds && { top: bounds[1], bottom: bounds[3] };
  if (isTextField(node)) return { role: roleOf(node), name: labelOf(node), value: password ? '' : text, ...place };
  const role = roleOf(node);
  // Any part of a screen takes a touch.
  const isText = role === 'button' && !cls.endsWith('Button');
  return { role: isText ? '' : role, name: text || desc, ...(checked && { value: '✓' }), ...place };
}

/** By the address bar of a browser; nothing on any other screen. A page may call anything so. */
export function siteIn({ nodes }: Pick<PhoneTree, 'nodes'>): string | undefined {
  const address = nodes.find((node) => addressBar.test(node.id ?? '') && !pageOf(nodes, node))?.text;
  return address && (registrableDomain(address) ?? address);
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

/** The web page or letter that the element stands in. */
function pageOf(nodes: readonly PhoneNode[], node?: PhoneNode): PhoneNode | undefined {
  let page: PhoneNode | undefined;
  for (let at = node; at; at = nodes[at.parent]) if (at.cls === 'WebView') page = at;
  return page;
}

function isInside(nodes: readonly PhoneNode[], node: PhoneNode, outer: PhoneNode): boolean {
  let { parent } = node;
  while (parent > outer.index) parent = nodes[parent]?.parent ?? -1;
  return parent === outer.index;
}

function roleOf(node: PhoneNode): string {
  const { cls = '', clickable } = node;
  if (isTextField(node)) return isSearch(node) ? 'searchbox' : 'textbox';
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
  return addressBar.test(node.id ?? '') || terms.search.test(normalizeLabel(`${labelOf(node)} ${node.id ?? ''}`));
}

/** The title of a screen says whom a chat is with. No price is one. */
function headOf(nodes: readonly PhoneNode[]): (string | undefined)[] {
  const texts = nodes.filter((node) => node.text && !isTextField(node) && !pricePattern.test(node.text));
  return texts.slice(0, 2).map(({ text }) => text);
}

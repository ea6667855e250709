import type { FilledField, WebFacts } from '../../common/browser/element-facts.ts';
import type { WebStepAction } from '../../common/browser/web-steps.ts';
import type { GateCapability } from '../../common/security/security-settings.ts';
import { domainAllowed, urlHost } from '../../common/web-hosts.ts';
import { siteOf } from '../net/sites.ts';

export const commitCapabilities = ['message', 'publish', 'money'] as const satisfies GateCapability[];
export type CommitCapability = (typeof commitCapabilities)[number];

/** Whether a step sends, publishes or pays, with the words in which the person reads why. */
export interface StepVerdict {
  kind: 'none' | 'unclear' | CommitCapability;
  reason: string;
  /** It may be graver: a part of the page that could say so has not been read. */
  unread?: true;
  /** Of money: it may just as well cost nothing. */
  unsure?: true;
}

/** What goes out with a step although nobody sees it: it is scrolled away, or stands behind another tab. */
export interface OutOfSight {
  unseen?: FilledField[];
  /** The rows with a price there: a bill may be longer than its window. */
  unseenCart?: string[];
  /** There is more than could be read. */
  isCut?: true;
}

/** A step, with what it acts on where there is something. It may be one on a web page, in a window or on a phone. */
export interface StepFacts extends Partial<WebFacts>, OutOfSight {
  action: WebStepAction;
  /** Where it is taken, in words, when that is no web page: "Phone Pixel 7, com.shop". */
  where?: string;
  /** The number of that window. */
  window?: number;
  /** Who sells there: the program or app, and in a browser the site. */
  seller?: string;
  /** Nobody could read what is there. */
  unread?: true;
  key?: string;
  /** A field says whom it goes to, as against the head of a chat. */
  isLetter?: boolean;
  /** Enter begins a new line there, and nothing else. */
  breaksLines?: true;
  /** What is typed has no line break. */
  singleLine?: boolean;
  /** What is typed after a Tab: by then something else has the keyboard, which Space or Enter may press. */
  typedElsewhere?: string;
  /** What the page asks in a window of its own, and gets a yes to with this step. */
  asks?: string;
  /** What is chosen in a drop-down, as the agent names it. */
  chosen?: readonly string[];
  /** The names of files that it hands over. */
  files?: readonly string[];
  /** What is unknown counts as sending, where something could go out with it. */
  careful?: boolean;
  /** Money needs no question: what only may cost some is judged by what it sends. */
  paysFreely?: boolean;
  /** A step of the agent's led here from a payment: the site knows by now how it is paid. */
  isPaidThere?: boolean;
}

const socialHosts = [
  'x.com',
  'twitter.com',
  'linkedin.com',
  'facebook.com',
  'instagram.com',
  'threads.net',
  'bsky.app',
  'reddit.com',
  'youtube.com',
  'tiktok.com',
  'mastodon.social',
];

export function isSocial(url = ''): boolean {
  return domainAllowed(socialHosts, urlHost(url));
}

export function none(reason: string): StepVerdict {
  return { kind: 'none', reason };
}

export function unclear(reason: string): StepVerdict {
  return { kind: 'unclear', reason };
}

export function mayCost(reason: string): StepVerdict {
  return { kind: 'money', reason, unsure: true };
}

export function hasText({ fields = [] }: Pick<StepFacts, 'fields'>): boolean {
  return fields.some(({ long }) => long);
}

/** What goes out may stand far from the button. */
export function shownFields({ fields = [], pageFields }: Pick<StepFacts, 'fields' | 'pageFields'>): FilledField[] {
  return pageFields ?? fields;
}

/** All that the page says, with its frames of other sites: many shops have the bill, or the card, in one. */
export function pageWords({ page = '', frames = [], url }: Pick<StepFacts, 'page' | 'frames' | 'url'>): string {
  return [page, ...frames.map(({ address, text }) => (isOwnFrame(address, url) ? '' : (text ?? '')))].join(' ').trim();
}

/** Of the site whose page the step is on. */
export function isOwnFrame(address: string, url = ''): boolean {
  return ['', siteOf(url)].includes(siteOf(address));
}

export function hasFiles({ fields = [] }: Pick<StepFacts, 'fields'>): boolean {
  return fields.some(({ file }) => file);
}

import { asObject, asText } from '../json.ts';
import { type GateCapability, permissionLabels, stepVerbs } from '../security/security-settings.ts';
import { listText, presentTexts } from '../text/present-texts.ts';
import { dayMs } from '../time/durations.ts';
import { isRequest } from './is-request.ts';
import type { GrantKind } from './lasting-grant.ts';
import type { Task } from './task.ts';

/** A yes for the same step when it comes again, beside what was opened for good. */
export interface KeptYes {
  forMs: number;
  /** What the person has clicked, as the agent reads it when the step runs by this. */
  clicked: string;
}

interface Extent {
  /** No plain line may give it, it can be taken back, and what waits is judged anew. */
  outlastsStep: boolean;
  /** One step alone goes on by it: the one that has waited longest or, where none waits any more, the next. */
  isForOne: boolean;
  /** It is a yes to what the question showed, and to nothing that has changed since. Else it is one to all such steps. */
  isForShown: boolean;
  kept: KeptYes | 'nothing';
  /** How long it opens the login that the step uses: signing in takes several steps. */
  loginMs: number;
  /** "Allowed: … (once)" */
  often: string;
}

const forGood = Number.POSITIVE_INFINITY;
const keptOnce: KeptYes = { forMs: dayMs, clicked: 'Allow once' };

/** For what an answer holds, and how long. All that follows from a yes is taken from here. */
const extents = {
  /** This step and its series. */
  once: {
    outlastsStep: false,
    isForOne: true,
    isForShown: true,
    kept: keptOnce,
    loginMs: dayMs,
    often: 'once',
  },
  always: {
    outlastsStep: true,
    isForOne: false,
    isForShown: false,
    kept: 'nothing',
    loginMs: forGood,
    often: 'always',
  },
  /** Whatever else the same tool is asked about money. The rest that the step needs is allowed once. */
  cost: {
    outlastsStep: true,
    isForOne: true,
    isForShown: false,
    kept: keptOnce,
    loginMs: dayMs,
    often: 'it costs nothing',
  },
} satisfies Record<string, Extent>;

interface Answer {
  /** The step goes on. */
  runs: boolean;
  holds: keyof typeof extents;
  isOpen(request: Asked): boolean;
  label(request: Asked): string;
}

/** The answers, in the order of their buttons. What each leaves behind stands in `answer-request.ts`. */
const choices = {
  once: { runs: true, holds: 'once', isOpen: ({ unpaid }) => !unpaid, label: () => 'Allow once' },
  // This tool of an app costs nothing, now and later.
  free: {
    runs: true,
    holds: 'cost',
    isOpen: (request) => needsOf(request).some(({ tool }) => tool),
    label: () => 'This costs nothing',
  },
  // It can cost money, and Secure mode keeps it closed.
  spends: {
    runs: false,
    holds: 'cost',
    isOpen: ({ unpaid }) => unpaid === true,
    label: () => 'It can cost money',
  },
  setting: {
    runs: true,
    holds: 'always',
    isOpen: (request) => mayLast(request) && placesOf(request).every(({ kind }) => placeKinds[kind].bySetting),
    label: (request) => `${alwaysFor(request)}: ${requestLabel(request)}`,
  },
  place: {
    runs: true,
    holds: 'always',
    isOpen(request) {
      const places = placesOf(request);
      return mayLast(request) && places.length > 0 && places.every(({ kind }) => placeKinds[kind].keptIn !== 'nowhere');
    },
    label(request) {
      const { place, more = [] } = request;
      const isValue = place && more.length === 0 && placeKinds[place.kind].onButton === 'value';
      return `${alwaysFor(request)}: ${isValue ? place.value : joined(needsOf(request).map(needText))}`;
    },
  },
  decline: { runs: false, holds: 'once', isOpen: () => true, label: () => 'Decline' },
} satisfies Record<string, Answer>;

export type RequestChoice = keyof typeof choices;
export type YesChoice = {
  [Name in RequestChoice]: (typeof choices)[Name]['runs'] extends true ? Name : never;
}[RequestChoice];
/** "Always" */
export type LastingChoice = {
  [Name in RequestChoice]: (typeof choices)[Name]['holds'] extends 'always' ? Name : never;
}[RequestChoice];

export const requestChoices = Object.keys(choices) as RequestChoice[];

/** A place that the person may open: its kind, and which one it is. */
export interface RequestPlace {
  kind: 'folder' | 'site' | 'app' | 'login' | 'connector' | 'reply' | 'person' | 'elsewhere';
  value: string;
}

interface PlaceKind {
  /** Where an "Always" for it is kept: in the settings or as a grant beside them. "nowhere": it opens for once only. */
  keptIn: GrantKind | 'settings' | 'nowhere';
  /** Whether it is open too once the whole setting is. */
  bySetting: boolean;
  onButton: 'value' | 'text';
  /** With what the settings call that which it is opened for. */
  text(value: string, setting: string): string;
}

const within: PlaceKind['text'] = (folder, setting) => `${setting} in ${folder}`;
const at: PlaceKind['text'] = (place, setting) => `${setting}: ${place}`;

const placeKinds: Record<RequestPlace['kind'], PlaceKind> = {
  /** A real path. */
  folder: { keptIn: 'settings', bySetting: true, onButton: 'value', text: within },
  /** A normalised host. */
  site: { keptIn: 'settings', bySetting: true, onButton: 'value', text: at },
  /** An app's key. */
  app: { keptIn: 'settings', bySetting: true, onButton: 'value', text: at },
  /** A stored login on a site that is not its own. */
  login: { keptIn: 'login', bySetting: false, onButton: 'value', text: at },
  /** A connected app that is told things. */
  connector: { keptIn: 'app', bySetting: true, onButton: 'value', text: at },
  /** The address that a reply in a mail's matter goes to. */
  reply: { keptIn: 'reply', bySetting: false, onButton: 'text', text: (address) => `replies to ${address}` },
  /** Somebody who hears of others' matters. */
  person: { keptIn: 'hearer', bySetting: false, onButton: 'text', text: (name) => `messages to ${name}` },
  /** A folder or program on another PC or in another company. */
  elsewhere: { keptIn: 'nowhere', bySetting: true, onButton: 'value', text: within },
};

/** One of the things that a step needs. */
export interface RequestNeed {
  capability: GateCapability;
  place?: RequestPlace;
  /** With a series: the folder whose folders are covered too. */
  below?: string;
  /** With a series: it covers this file alone, in which something may stand. */
  file?: string;
  /** A tool that may cost money, with its app: '"Add" of Tasks'. */
  tool?: string;
}

export const maxRequestSummary = 300;

/** A step of an agent that waits for the person's permission. */
export interface SecurityRequestView extends RequestNeed {
  id: string;
  agentId: string;
  agentName: string;
  at: number;
  summary: string;
  /** What the agent wants in a few words, where `text` says the rest: "pay 16.50 € at shop.example". */
  wish?: string;
  /** The person has allowed this agent the site before, for the same people. */
  again?: true;
  /** The person has the site open themselves, in a tab that a yes opens to the agent too. */
  ownTab?: true;
  /** When the agent's turn begins by itself, again and again: "daily at 08:00". */
  schedule?: string;
  /** The whole command, or all that the step hands over. */
  text?: string;
  /** The stored pictures that it hands over. */
  pictures?: readonly string[];
  /** What else the same step needs: one answer is for all of it. */
  more?: RequestNeed[];
  /** "Allow once" and "Decline" hold for more of the same in the same places, until the agent's turn ends. */
  series?: true;
  /** What was allowed of a site ends once the agent has read more that the site could learn. */
  untilMore?: true;
  /** The people whose words the step follows, where that is not the owner. */
  forPeople?: string;
  /** Whom an "Always" would open it to, where that is more than those people: nobody knows one mail's sender from another's. */
  forAll?: string;
  /** No answer opens it for good. */
  onceOnly?: true;
  /** No answer lets it spend money: in Secure mode, a tool runs once it is said to cost nothing. */
  unpaid?: true;
  chatId?: string;
}

/** The `text` of the request behind a to-do. */
export function requestText(task: Pick<Task, 'origin' | 'widget'>): string {
  return isRequest(task) ? asText(task.widget?.text) : '';
}

/** Its stored pictures. */
export function requestPictures(task: Pick<Task, 'origin' | 'widget'>): string[] {
  const pictures = isRequest(task) ? task.widget?.pictures : undefined;
  return Array.isArray(pictures) ? pictures.map(asText) : [];
}

type Asked = RequestNeed &
  Pick<SecurityRequestView, 'more' | 'forPeople' | 'forAll' | 'onceOnly' | 'unpaid' | 'untilMore'>;

const wishVerb = new RegExp(`^(?:${Object.values(stepVerbs).join(' ').replaceAll(' ', '|')})(?=[ :]|$)`, 'i');
const placeBefore = /^([^":]+): (?=\S)/;

export function askerOf({ agentName, forPeople }: Pick<SecurityRequestView, 'agentName' | 'forPeople'>): string {
  return forPeople ? `${agentName} (for ${forPeople})` : agentName;
}

/** The question itself, as it stands above the answers. */
export function requestQuestion(
  request: Pick<
    SecurityRequestView,
    'agentName' | 'forPeople' | 'summary' | 'wish' | 'text' | 'place' | 'tool' | 'more' | 'again'
  >,
): string {
  const { summary, wish, text, place, more, again } = request;
  const asker = askerOf(request);
  const tool = [request, ...(more ?? [])].find((need) => need.tool)?.tool;
  if (tool) return `${asker} wants to use ${tool}, which may cost money`;
  if (wish) return `${asker} wants to ${wish}`;
  if (place?.kind === 'site' && !text && !more) {
    // What stands behind the site's name tells it something.
    const [address = ''] = /https?:\/\/[^/?#\s]+(?:[?#]|\/(?=\S)).*/.exec(summary) ?? [];
    return `${asker} wants to open ${place.value} ${again ? 'again' : 'for the first time'}${address && `: ${address}`}. Allow this site?`;
  }
  const wanted = wantedStep(summary);
  return wanted ? `${asker} wants to ${wanted}` : `${asker} asks: ${summary}`;
}

/** For lines that stand alone, where "run a command" would say nothing: what a command does, else how it begins. */
export function requestStep({
  capability,
  summary,
  wish,
}: Pick<SecurityRequestView, 'capability' | 'summary' | 'wish'>) {
  return capability === 'commands' && wish && !/^run a command\b/.test(wish) ? wish : summary;
}

/** "Post: Send a message" is to "send a message in Post". */
function wantedStep(summary: string): string | undefined {
  if (/^screenshot of /i.test(summary)) return `take a ${summary.toLowerCase()}`;
  if (/^status\b/.test(summary)) return `see the ${summary}`;
  const [verb] = wishVerb.exec(summary) ?? [];
  if (verb) return `${verb.toLowerCase()}${summary.slice(verb.length).replace(/^:/, '')}`;
  const [start = '', place] = placeBefore.exec(summary) ?? [];
  const step = place && wantedStep(summary.slice(start.length));
  return step && `${step} ${place.startsWith('On ') ? `on ${place.slice(3)}` : `in ${place}`}`;
}

function needsOf({ capability, place, below, file, tool, more = [] }: Asked): RequestNeed[] {
  return [{ capability, place, below, file, tool }, ...more];
}

export function choiceLabel(request: Asked, choice: RequestChoice): string {
  return choices[choice].label(request);
}

/** To whom it is opened, where that is not everybody. Of a reply, its address says it. */
function alwaysFor({ place, forPeople, forAll = forPeople }: Asked): string {
  return forAll && place?.kind !== 'reply' ? `Always for ${forAll}` : 'Always';
}

/** What the step needs, as the settings call it. */
export function requestLabel(request: Asked): string {
  return joined(needsOf(request).map(({ capability }) => permissionLabels[capability]));
}

export function isOpenTo(request: Asked, choice: RequestChoice): boolean {
  return choices[choice].isOpen(request);
}

function mayLast({ unpaid, onceOnly }: Asked): boolean {
  return !unpaid && !onceOnly;
}

function placesOf(request: Asked): RequestPlace[] {
  return needsOf(request).flatMap(({ place }) => place ?? []);
}

export function isAlways(choice: unknown): choice is LastingChoice {
  return choiceOf(choice)?.holds === 'always';
}

/** It can be taken back, and no plain line may give it. */
export function isForGood(choice: unknown): boolean {
  const known = choiceOf(choice);
  return known !== undefined && extents[known.holds].outlastsStep;
}

/** How far a yes reaches. Nothing for what is none, or was given by a later version. */
export function extentOf(choice: YesChoice): Extent;
export function extentOf(choice: unknown): Extent | undefined;
export function extentOf(choice: unknown): Extent | undefined {
  const known = choiceOf(choice);
  return known?.runs ? extents[known.holds] : undefined;
}

/** Of those that end. */
export const longestLoginMs = Math.max(
  ...Object.values(extents).flatMap(({ loginMs }) => (loginMs < forGood ? loginMs : [])),
);

function choiceOf(choice: unknown): Answer | undefined {
  const known = requestChoices.find((one) => one === choice);
  return known && choices[known];
}

/** The step does not run. */
export function isNo(choice: RequestChoice): choice is Exclude<RequestChoice, YesChoice> {
  return !choices[choice].runs;
}

export interface RequestOption {
  value: RequestChoice;
  label: string;
  /** What an "Always" opens, and where it is taken back. */
  hint?: string;
  /** Asked before the answer counts: it opens more than one place. */
  confirm?: string;
}

export function requestOptions(request: Asked & Pick<SecurityRequestView, 'agentName'>): RequestOption[] {
  return requestChoices
    .filter((value) => isOpenTo(request, value))
    .map((value) => ({ value, label: choiceLabel(request, value), ...(isAlways(value) && lasting(request, value)) }));
}

/** The answers that a to-do offers. A PC of an earlier version names them alone. */
export function optionsOfRequest({ widget }: Pick<Task, 'widget'>): RequestOption[] {
  const written = (Array.isArray(widget?.options) ? widget.options : []).map(asObject);
  return requestChoices.flatMap((value) => {
    const option = written.find((one) => one.value === value);
    if (!option) return [];
    const label = asText(option.label) || value;
    const confirm = asText(option.confirm) || (value === 'setting' ? `${label}? No agent asks you about it then.` : '');
    return { value, label, hint: asText(option.hint) || undefined, confirm: confirm || undefined };
  });
}

/** What an "Always" leaves behind, in the settings or beside them. */
function lasting(
  { agentName, ...request }: Asked & Pick<SecurityRequestView, 'agentName'>,
  choice: RequestChoice,
): Pick<RequestOption, 'hint' | 'confirm'> {
  const needs = needsOf(request);
  const { place, forPeople, forAll = forPeople, untilMore } = request;
  if (place?.kind === 'reply') {
    return {
      hint: `${agentName} answers mail of ${place.value} without asking you, and nobody else's, as long as it has read nothing but that mail, until you take it back in Settings › Security`,
    };
  }
  const isSetting = !forPeople && needs.every(({ place }) => !place || placeKinds[place.kind].keptIn === 'settings');
  const until = `until you ${isSetting ? 'change it' : 'take it back'} in Settings › Security`;
  const hint = forAll
    ? `${agentName} no longer asks you about this for ${forAll}${untilMore ? ' while it has read nothing else of yours' : ''}, ${until}`
    : `No agent asks you about this any more, ${until}`;
  const opened = needs.filter(({ place }) => choice === 'setting' || !place);
  if (opened.length === 0) return { hint };
  const labels = joined(opened.map(({ capability }) => permissionLabels[capability]));
  return { hint, confirm: `This opens "${labels}" for good, not only for this step. ${hint}.` };
}

/** What an answer reaches beyond the step that the request shows, sentence by sentence. */
export function requestReach(
  request: Asked & Pick<SecurityRequestView, 'series' | 'agentName' | 'schedule' | 'ownTab'>,
): string[] {
  const { place, more, series, agentName, schedule, onceOnly, unpaid, untilMore, ownTab } = request;
  const end = `${untilMore ? `${agentName} reads more of yours or ` : ''}${agentName}'s turn ends`;
  const apps = needsOf(request).flatMap(({ place }) => (place?.kind === 'connector' ? place.value : []));
  return presentTexts([
    apps.length > 0 && `${listText(apps)} may pass on what it is told.`,
    more && `It needs: ${joined(needsOf(request).map(needText))}.`,
    needsOf(request).some(({ file }) => file) && 'What the file holds now may be lost.',
    needsOf(request).some(({ tool }) => tool) &&
      `The app does not say what it costs. After "This costs nothing" no agent asks that again${unpaid ? ', and after "It can cost money" it stays closed in Secure mode' : ''}, until you take it back in Settings › Security.`,
    series && seriesText(request) && `"Allow once" covers ${seriesText(request)} too, until ${end}.`,
    ownTab &&
      `A yes also lets ${agentName} use the tab in which you have ${place?.value} open, with your sign-in there.`,
    schedule &&
      `This is part of what ${agentName} does ${schedule}: after "Allow once" you are asked again next time${onceOnly ? '' : ', after "Always" no more'}.`,
  ]);
}

/** What else the answer to a request of a series holds for, unless its own text says that. */
export function seriesText(request: Asked): string {
  return listText(needsOf(request).flatMap((need) => moreOfNeed(need) ?? []));
}

/** Some of the settings' names are lists themselves. */
function joined(names: string[]): string {
  return [...new Set(names)].join(' + ');
}

function needText({ capability, place }: RequestNeed): string {
  const label = permissionLabels[capability];
  return place ? placeKinds[place.kind].text(place.value, label) : label;
}

function moreOfNeed({ capability, place, below, file }: RequestNeed): string | undefined {
  if (file) return `further changes to ${file}`;
  if (capability === 'computer') return place ? `further steps in ${place.value}` : 'listing them again';
  if (capability === 'phone') return 'further steps in this app';
  if (capability === 'commands') return 'the same command in the same folder';
  if (place?.kind === 'site') return `further pages of ${place.value}`;
  if (place?.kind === 'connector') return `further questions to ${place.value}`;
  if (!place) return undefined;
  const files = `${capability === 'write' ? 'changing' : 'reading'} more files in`;
  return below ? `${files} ${below} and its folders` : `${files} ${place.value} itself`;
}

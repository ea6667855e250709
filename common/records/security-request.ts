import { asText } from '../json.ts';
import { type GateCapability, permissionLabels } from '../security/security-settings.ts';
import { listText, presentTexts } from '../text/present-texts.ts';
import type { Task } from './task.ts';

export const requestChoices = ['once', 'setting', 'place', 'decline'] as const;

export type RequestChoice = (typeof requestChoices)[number];

/**
 * What the person may open for good: a real folder path, a normalised host, an app key, a login on a site, or a
 * connected app that is told things. Not a folder elsewhere, on another PC or in another company.
 */
export interface RequestPlace {
  kind: 'folder' | 'site' | 'app' | 'login' | 'connector' | 'elsewhere';
  value: string;
}

/** One of the things that a step needs. */
export interface RequestNeed {
  capability: GateCapability;
  place?: RequestPlace;
}

export const maxRequestSummary = 300;

/** A step of an agent that waits for the person's permission. */
export interface SecurityRequestView extends RequestNeed {
  id: string;
  agentId: string;
  agentName: string;
  at: number;
  summary: string;
  /** The whole command, or all that the step hands over. */
  text?: string;
  /** What else the same step needs: one answer is for all of it. */
  more?: RequestNeed[];
  /** "Allow once" and "Decline" hold for more of the same in the same places, until the agent's turn ends. */
  series?: true;
  /** The people whose words the step follows, where that is not the owner. */
  forPeople?: string;
  /** No answer opens it for good. */
  onceOnly?: true;
  chatId?: string;
}

/** The origin of the to-do that stands for a request. */
export const securityOrigin = { source: 'security', label: 'Security request' };

export function isRequest({ origin }: Pick<Task, 'origin'>): boolean {
  return origin?.source === securityOrigin.source;
}

/** The `text` of the request behind a to-do. */
export function requestText(task: Pick<Task, 'origin' | 'widget'>): string {
  return isRequest(task) ? asText(task.widget?.text) : '';
}

type Asked = Pick<SecurityRequestView, 'capability' | 'place' | 'more' | 'forPeople' | 'onceOnly'>;

function needsOf({ capability, place, more = [] }: Asked): RequestNeed[] {
  return [{ capability, place }, ...more];
}

export function choiceLabel(request: Asked, choice: RequestChoice): string {
  if (choice === 'once') return 'Allow once';
  if (choice === 'decline') return 'Decline';
  const { place, more = [], forPeople } = request;
  const always = `Always${forPeople ? ` for ${forPeople}` : ''}`;
  if (choice === 'setting') return `${always}: ${requestLabel(request)}`;
  return `${always}: ${place && more.length === 0 ? place.value : joined(needsOf(request).map(needText))}`;
}

/** What the step needs, as the settings call it. */
export function requestLabel(request: Asked): string {
  return joined(needsOf(request).map(({ capability }) => permissionLabels[capability]));
}

/** No setting lets a login go to a site that is not its own. */
export function isOpenTo(request: Asked, choice: RequestChoice): boolean {
  if (request.onceOnly && choice !== 'decline') return choice === 'once';
  const places = needsOf(request).map(({ place }) => place);
  if (choice === 'place') return places.some(Boolean) && places.every((place) => place?.kind !== 'elsewhere');
  return choice !== 'setting' || places.every((place) => place?.kind !== 'login');
}

/** "Always" */
export function isForGood(choice: RequestChoice): boolean {
  return choice === 'setting' || choice === 'place';
}

export function requestOptions(request: Asked): { value: RequestChoice; label: string }[] {
  return requestChoices
    .filter((value) => isOpenTo(request, value))
    .map((value) => ({ value, label: choiceLabel(request, value) }));
}

/** What an answer reaches beyond the step that the request shows, sentence by sentence. */
export function requestReach(request: Asked & Pick<SecurityRequestView, 'series' | 'agentName'>): string[] {
  const { more, series, agentName } = request;
  const apps = needsOf(request).flatMap(({ place }) => (place?.kind === 'connector' ? place.value : []));
  return presentTexts([
    apps.length > 0 && `${listText(apps)} may pass on what it is told.`,
    more && `It needs: ${joined(needsOf(request).map(needText))}.`,
    series && `"Allow once" covers ${seriesText(request)} too, until ${agentName}'s turn ends.`,
  ]);
}

/** What else the answer to a request of a series holds for. */
export function seriesText(request: Asked): string {
  return listText(needsOf(request).map(moreOfNeed));
}

/** Some of the settings' names are lists themselves. */
function joined(names: string[]): string {
  return [...new Set(names)].join(' + ');
}

function needText({ capability, place }: RequestNeed): string {
  const label = permissionLabels[capability];
  if (!place) return label;
  return place.kind === 'folder' || place.kind === 'elsewhere'
    ? `${label} in ${place.value}`
    : `${label}: ${place.value}`;
}

function moreOfNeed({ capability, place }: RequestNeed): string {
  if (place?.kind === 'site') return `further pages of ${place.value}`;
  if (place?.kind === 'app') return `further steps in ${place.value}`;
  if (place?.kind === 'connector') return `further questions to ${place.value}`;
  return `${capability === 'write' ? 'changing' : 'reading'} more files in ${place?.value}`;
}

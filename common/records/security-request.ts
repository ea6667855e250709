import { asText } from '../json.ts';
import { type GateCapability, permissionLabels } from '../security/security-settings.ts';
import type { Task } from './task.ts';

export const requestChoices = ['once', 'setting', 'place', 'decline'] as const;

export type RequestChoice = (typeof requestChoices)[number];

/** What the person may open for good: a real folder path, a normalised host, an app key, or a login on a site. */
export interface RequestPlace {
  kind: 'folder' | 'site' | 'app' | 'login';
  value: string;
}

export const maxRequestSummary = 300;

/** A step of an agent that waits for the person's permission. */
export interface SecurityRequestView {
  id: string;
  agentId: string;
  agentName: string;
  at: number;
  capability: GateCapability;
  summary: string;
  /** The whole command, or all that the step hands over. */
  text?: string;
  place?: RequestPlace;
  /** The people whose words the step follows, where that is not the owner. */
  forPeople?: string;
  /** No answer opens it for good. */
  onceOnly?: true;
  chatId?: string;
}

/** The origin of the to-do that stands for a request. */
export const securityOrigin = { source: 'security', label: 'Security request' };

/** The `text` of the request behind a to-do. */
export function requestText({ origin, widget }: Pick<Task, 'origin' | 'widget'>): string {
  return origin?.source === securityOrigin.source ? asText(widget?.text) : '';
}

type Asked = Pick<SecurityRequestView, 'capability' | 'place' | 'forPeople' | 'onceOnly'>;

export function choiceLabel({ capability, place, forPeople }: Asked, choice: RequestChoice): string {
  if (choice === 'once') return 'Allow once';
  if (choice === 'decline') return 'Decline';
  return `Always${forPeople ? ` for ${forPeople}` : ''}: ${choice === 'place' ? place?.value : permissionLabels[capability]}`;
}

/** No setting lets a login go to a site that is not its own. */
export function isOpenTo({ place, onceOnly }: Asked, choice: RequestChoice): boolean {
  if (onceOnly && choice !== 'decline') return choice === 'once';
  if (choice === 'place') return place !== undefined;
  return choice !== 'setting' || place?.kind !== 'login';
}

export function requestOptions(request: Asked): { value: RequestChoice; label: string }[] {
  return requestChoices
    .filter((value) => isOpenTo(request, value))
    .map((value) => ({ value, label: choiceLabel(request, value) }));
}

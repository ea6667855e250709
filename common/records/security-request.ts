import { type GateCapability, permissionLabels } from '../security/security-settings.ts';

export const approvalChoices = ['once', 'setting', 'place', 'decline'] as const;

export type ApprovalChoice = (typeof approvalChoices)[number];

/** What the person may open for good: a real folder path, a normalised host or an app key. */
export interface RequestPlace {
  kind: 'folder' | 'site' | 'app';
  value: string;
}

/** A step of an agent that waits for the person's permission. */
export interface SecurityRequestView {
  id: string;
  agentId: string;
  agentName: string;
  at: number;
  capability: GateCapability;
  summary: string;
  place?: RequestPlace;
  chatId?: string;
}

/** The origin of the to-do that stands for a request. */
export const securityOrigin = { source: 'security', label: 'Security request' };

type Asked = Pick<SecurityRequestView, 'capability' | 'place'>;

export function approvalLabel({ capability, place }: Asked, choice: ApprovalChoice): string {
  if (choice === 'once') return 'Allow once';
  if (choice === 'decline') return 'Decline';
  return `Always: ${choice === 'place' ? place?.value : permissionLabels[capability]}`;
}

export function approvalOptions(request: Asked): { value: ApprovalChoice; label: string }[] {
  return approvalChoices
    .filter((value) => value !== 'place' || request.place)
    .map((value) => ({ value, label: approvalLabel(request, value) }));
}

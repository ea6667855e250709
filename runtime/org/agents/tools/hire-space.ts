import { attempt } from '../../../../common/attempt.ts';
import { joined } from '../../../../common/text/wording.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { activeSpace, requireActiveSpace } from '../../spaces/tools/active-space.ts';
import type { Hire } from './hire-fields.ts';

/** The space of a hire. Without an id the organisation settles it, and `label` says how it will. */
export function hireSpace({ services, agent }: ToolContext, hire: Hire): { id?: string; label?: string } {
  const { agents } = services;
  const kind = hire.template ? agents.template(hire.template)?.spaceKind : undefined;
  const managers = activeSpace(services, agents.get(hire.managerId || agent.id)?.spaceId);
  const inherited = !kind || managers?.kind === kind ? managers : undefined;
  const space = hire.spaceId ? requireActiveSpace(services, hire.spaceId) : inherited;
  if (space || !kind) return { id: space?.id, label: space?.name };
  const ofKind = agents.spaces.list().find((other) => other.kind === kind);
  return { label: ofKind?.name ?? (kind === 'custom' ? undefined : `a new ${kind} space`) };
}

/** What the person reads of a hire that they are asked about. */
export function hireLabel(context: ToolContext, hire: Hire): string {
  const template = hire.template ? context.services.agents.template(hire.template) : undefined;
  const name = hire.name?.trim();
  const wishes: Hire = template?.reportsTo ? {} : hire;
  const role = wishes.role ?? template?.role;
  const details = joined(', ', [
    role !== (name || template?.name) && role,
    !name && 'gets a first name',
    wishes.mode && wishes.mode !== template?.mode && `mode ${wishes.mode}`,
    wishes.instructions && 'own instructions',
  ]);
  const space = attempt(() => hireSpace(context, hire).label);
  return joined(' ', [
    name || `a new ${template?.name ?? 'agent'}`,
    details && `(${details})`,
    space && `into ${space}`,
  ]);
}

import type { CatalogModel } from '../../common/records/catalog-model.ts';
import type { FileUses } from '../../common/records/file-uses.ts';
import type { SchedulePayload, ShownSchedule } from '../../common/records/schedule.ts';
import { formForAgent, inForm, toAll, toldTo, toNone } from './told.ts';

/** A person's message that is still to be sent: until then, they alone read it. */
export function plannedMessageForAgent(schedule: ShownSchedule): ShownSchedule {
  const payload = toldTo('agent', schedule.payload, payloadTells, {});
  return toldTo('agent', schedule, scheduleTells, { title: 'A message', payload });
}

const scheduleTells = {
  id: toAll,
  ownerId: toAll,
  kind: toAll,
  title: formForAgent,
  spec: toAll,
  payload: formForAgent,
  active: toAll,
  pausedBy: toAll,
  conversationId: toAll,
  taskId: toAll,
  nextAt: toAll,
  lastAt: toAll,
  runs: toAll,
  createdAt: toAll,
  recentRuns: toAll,
  nextRuns: toAll,
} as const satisfies Record<keyof ShownSchedule, object>;

const payloadTells = {
  note: toAll,
  body: toNone,
  mentions: toNone,
  pasted: toAll,
  priority: toAll,
  silent: toAll,
  ultra: toAll,
  byScript: toAll,
  toldAtHome: toAll,
  pc: toAll,
  behind: toAll,
  unasked: toAll,
  inherits: toAll,
  looks: toAll,
  answers: toAll,
  left: toAll,
  chatGone: toAll,
  openUntil: toAll,
} as const satisfies Record<keyof SchedulePayload, object>;

/** For an agent that isn't in all of the chats which show the file. */
export function fileUsesForAgent(uses: FileUses): FileUses {
  const messages = uses.messages.map(({ id, conversationId }) => ({ id, conversationId }));
  return toldTo('agent', uses, usesTell, { messages });
}

const usesTell = {
  messages: formForAgent,
  other: toAll,
  moreMessages: toAll,
  mentions: toAll,
  busy: toAll,
  alongside: toNone,
} as const satisfies Record<keyof FileUses, object>;

/** They pick it for dictation only, and learn nothing of the accounts. */
export function modelForColleague(model: CatalogModel): CatalogModel {
  return toldTo('colleague', model, modelTells, { accounts: [], strengths: {}, functions: ['stt'] });
}

const modelTells = {
  id: toAll,
  provider: toAll,
  model: toAll,
  name: toAll,
  engine: toAll,
  efforts: toAll,
  defaultEffort: toAll,
  caps: toAll,
  tier: toAll,
  relCost: toAll,
  smarts: toAll,
  aaIndex: toAll,
  note: toAll,
  price: toAll,
  strengths: inForm,
  available: toAll,
  accounts: inForm,
  refused: toNone,
  functions: inForm,
  source: toAll,
  newer: toAll,
} as const satisfies Record<keyof CatalogModel, object>;

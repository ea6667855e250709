import type { Field } from '../fields/field.ts';
import { is } from '../fields/is.ts';
import { type Params, rejectParam } from '../fields/params.ts';
import type { chatSettings } from '../records/chat-columns.ts';
import { type ChatSettings, chatNotificationLevels } from '../records/conversation.ts';
import { isModelChoice } from './line-fields.ts';

type Settings = typeof chatSettings;
export type SetByPeople = {
  [Name in keyof Settings]: Settings[Name] extends { by?: 'people' } ? Name : never;
}[keyof Settings];

/** The bound of each setting that people set. */
const bounds = {
  notifications: is.oneOf(chatNotificationLevels).maybe(),
  sound: is.boolean.maybe(),
  models: byAgent(isShortText, 'agent id → model/effort text'),
  efforts: byAgent(isShortText, 'agent id → model/effort text'),
  /** Pages of earlier versions still send it; it is dropped. */
  mode: is.anything(),
  image: is.text(120).maybe(),
  hiddenFromList: is.boolean.maybe(),
  modelHints: byAgent(isShortText, 'agent id → model/effort text'),
  temperatures: byAgent(isTemperature, 'agent id → a number 0..1'),
  history: is.oneOf(['join', 'full']).maybe(),
  parentId: is.id.maybe(),
} satisfies { [Name in SetByPeople]: Field<ChatSettings[Name], unknown> } & { mode: unknown };

/** A key sent as null is present and undefined, which removes the setting. */
export const chatSettingsField = is.record(bounds).map(({ mode: _, ...patch }): ChatSettings => {
  if (!Object.values(patch.modelHints ?? {}).every(isModelChoice))
    rejectParam('settings.modelHints', 'agent id → model id');
  return patch;
});

function byAgent<T>(fits: (value: unknown) => value is T, expected: string) {
  const read = (map: Params, key: string) =>
    Object.entries(map).map(([agentId, value]): [string, T] =>
      agentId.length <= 128 && fits(value) ? [agentId, value] : rejectParam(`settings.${key}`, expected),
    );
  return is
    .object<Record<string, T>>()
    .map((map, key) => Object.fromEntries(read(map, key)))
    .maybe();
}

function isShortText(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 200;
}

function isTemperature(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 1;
}

import {
  type Params,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalId,
  readOptionalObject,
  readOptionalString,
  rejectParam,
  rejectUnknownParams,
} from '../../../common/fields/params.ts';
import { type ChatSettings, chatNotificationLevels } from '../../../common/records/conversation.ts';
import { isModelChoice } from './messages/line-params.ts';

const settingKeys = [
  'notifications',
  'sound',
  'models',
  'efforts',
  // Pages of earlier versions still send it; it is dropped.
  'mode',
  'image',
  'hiddenFromList',
  'modelHints',
  'temperatures',
  'history',
  'parentId',
];

/** The `settings` parameter. A key sent as null is present and undefined, which removes the setting. */
export function chatSettingsPatch(params: Params): ChatSettings {
  const given = readOptionalObject(params, 'settings') ?? {};
  rejectUnknownParams(given, settingKeys, 'settings');
  const modelText = 'agent id → model/effort text';
  const patch: ChatSettings = {
    notifications: readOptionalEnum(given, 'notifications', chatNotificationLevels),
    sound: readOptionalBoolean(given, 'sound'),
    hiddenFromList: readOptionalBoolean(given, 'hiddenFromList'),
    image: readOptionalString(given, 'image', { max: 120 }),
    history: readOptionalEnum(given, 'history', ['join', 'full']),
    parentId: readOptionalId(given, 'parentId'),
    models: readByAgent(given, 'models', isShortText, modelText),
    efforts: readByAgent(given, 'efforts', isShortText, modelText),
    modelHints: readByAgent(given, 'modelHints', isShortText, modelText),
    temperatures: readByAgent(given, 'temperatures', isTemperature, 'agent id → a number 0..1'),
  };
  readByAgent(given, 'modelHints', isModelChoice, 'agent id → model id');
  return Object.fromEntries(Object.entries(patch).filter(([key]) => key in given));
}

function readByAgent<T>(given: Params, key: string, fits: (value: unknown) => value is T, expected: string) {
  const map = readOptionalObject(given, key);
  const entries = Object.entries(map ?? {}).map(([agentId, value]): [string, T] =>
    agentId.length <= 128 && fits(value) ? [agentId, value] : rejectParam(`settings.${key}`, expected),
  );
  return map && Object.fromEntries(entries);
}

function isShortText(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 200;
}

function isTemperature(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 1;
}

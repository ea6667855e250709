import { dropUndefined, type EachField } from '../columns.ts';
import { asText, type JsonObject } from '../json.ts';

/**
 * What a PC tells of itself to every PC that it links with, those of colleagues and of a firm too; their pages and agents see
 * it there. What is for the PCs of one leadership alone belongs into `PeerLoad`.
 */
export interface DeviceCaps {
  /** The app's. */
  version?: string;
  os?: string;
  /** It has a browser for agents. */
  browser?: boolean;
  /** Agents can use its screen, mouse and keys. */
  computerUse?: boolean;
  /** Its person has stopped all agent work there. */
  workStopped?: boolean;
  /** The device ids of the phones whose app is attached to it. */
  appPhones?: string[];
  /** The serials of those that it reaches by a cable or wireless debugging. */
  adbPhones?: string[];
  /** The time zone of its person. */
  zone?: string;
  /** By which it is woken. */
  wakeKey?: string;
}

/** What other versions tell beside these stays, and agents hear of it. */
export function readCaps(written: JsonObject): DeviceCaps {
  const text = (value: unknown) => asText(value) || undefined;
  const mark = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
  const ids = (value: unknown) =>
    Array.isArray(value) ? value.filter((id): id is string => typeof id === 'string') : undefined;
  const known: EachField<DeviceCaps> = {
    version: text(written.version),
    os: text(written.os),
    browser: mark(written.browser),
    computerUse: mark(written.computerUse),
    workStopped: mark(written.workStopped),
    appPhones: ids(written.appPhones),
    adbPhones: ids(written.adbPhones),
    zone: text(written.zone),
    wakeKey: text(written.wakeKey),
  };
  return dropUndefined<DeviceCaps>({ ...written, ...known });
}

/** Only the person's own pages get the key. */
export function publicCaps({ wakeKey, ...caps }: DeviceCaps): Omit<DeviceCaps, 'wakeKey'> & { wakeable?: true } {
  return wakeKey ? { ...caps, wakeable: true } : caps;
}

import type { PhoneAppDriver } from './app/phone-app-driver.ts';
import { modelKey } from './model-key.ts';
import type { PhoneDevice, PhoneDriver } from './phone-records.ts';

export interface Route {
  driver: PhoneDriver;
  serial?: string;
  /** It was named as adb knows it, and is reached through its app. */
  isMatched?: true;
}

/** The way of one step. A phone that adb reaches too is found among those with the app by its model. */
export async function routeTo(
  wanted: string | undefined,
  { app, cabled }: { app: PhoneAppDriver; cabled: PhoneDriver },
  listCabled: () => Promise<PhoneDevice[]>,
): Promise<Route> {
  const phones = app.devices();
  if (phones.length === 0) return { driver: cabled, serial: wanted };
  if (!wanted || phones.some(({ serial }) => serial === wanted)) return { driver: app, serial: wanted };
  const listed = await listCabled();
  const key = modelKey(listed.find(({ serial }) => serial === wanted)?.model);
  const isAlone = listed.filter(({ model }) => modelKey(model) === key).length === 1;
  const matching = key && isAlone ? phones.filter(({ model }) => modelKey(model).endsWith(key)) : [];
  const [match] = matching;
  if (matching.length !== 1 || match?.state !== 'device') return { driver: cabled, serial: wanted };
  return { driver: app, serial: match.serial, isMatched: true };
}

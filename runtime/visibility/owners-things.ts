import { nameAmong } from '../../common/named.ts';
import type { Device } from '../../common/records/device.ts';
import { describeSchedule } from '../../common/schedules/schedule-for-agents.ts';
import { quoted } from '../../common/text/wording.ts';
import type { Services } from '../services.ts';

export type OwnersThings = Pick<Services, 'secrets' | 'calendarSources' | 'accounts' | 'apps' | 'scheduler' | 'pcs'>;

/** What the owner calls something that is theirs alone: never for a turn that others read. */
export function ownersThingName(services: OwnersThings, id: string): string | undefined {
  const name =
    services.secrets.nameOf(id) ??
    services.calendarSources.nameOf(id) ??
    accountOrApp(services, id) ??
    deviceName(services, id);
  if (name) return quoted(name.replaceAll('"', "'"), 120);
  const note = services.scheduler.get(id);
  return note ? `${quoted(note.title, 80)} (${describeSchedule(note.spec)})` : services.calendarSources.entryNameOf(id);
}

function deviceName({ pcs }: OwnersThings, id: string): string | undefined {
  if (!pcs.store.get(id)) return undefined;
  const numbered = ({ n }: Device) => (n === undefined ? undefined : `no. ${n}`);
  return nameAmong(id, pcs.store.list(), ({ name }) => name, [({ kind }) => kind, numbered]);
}

function accountOrApp({ accounts, apps }: OwnersThings, id: string): string | undefined {
  if (!accounts.get(id)) return apps.list().find((app) => app.id === id)?.name;
  return nameAmong(id, accounts.list(), ({ label }) => label, [({ email }) => email, ({ provider }) => provider]);
}

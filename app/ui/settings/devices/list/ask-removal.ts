import { broughtInBy } from '../../../../../common/devices/brought-in.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { confirmWithChecks } from '../../../controls/layers/ask.ts';
import { relativeTime } from '../../../controls/time-texts.ts';

interface Removal {
  /** Who let the others in. */
  through: string;
  title: string;
  body: string;
  confirmLabel: string;
}

const kinds = { pc: 'PC', phone: 'Phone', browser: 'Browser' };

/**
 * Asks before somebody is removed, and which of the devices go with them that theirs had let into the company. Gives
 * those; nothing when cancelled.
 */
export function askRemoval(
  { through, ...removal }: Removal,
  theirs: readonly DeviceView[],
  devices: readonly DeviceView[],
): Promise<string[] | undefined> {
  const others = devices.filter(({ self, status }) => !self && status !== 'revoked');
  const left = broughtInBy(
    others,
    theirs.flatMap(({ n }) => n ?? []),
  );
  if (left.length === 0) return confirmWithChecks({ ...removal, danger: true });
  const checks = left.map(({ id, name, kind, userName, pairedAt }) => {
    const since = pairedAt === undefined ? undefined : `Joined ${relativeTime(pairedAt)}`;
    return { value: id, label: name, hint: presentTexts([kinds[kind], userName, since]).join(' · ') };
  });
  return confirmWithChecks({ ...removal, note: `${through} let these in. Tick what goes too:`, checks, danger: true });
}

/** A stolen PC removes those that would remove it. Gives which of them this PC lets in again; nothing when cancelled. */
export async function askWhatIsBack({ name, disputed = [] }: DeviceView): Promise<string[] | undefined> {
  if (disputed.length === 0) return [];
  return confirmWithChecks({
    title: `What did ${name} remove?`,
    body: `${name} removed these PCs from the company, and they still ask to link. Only what you still have may come back.`,
    note: 'Tick what you have:',
    checks: disputed.map((one) => ({ value: one.id, label: one.name })),
    confirmLabel: `Remove ${name}`,
    danger: true,
  });
}

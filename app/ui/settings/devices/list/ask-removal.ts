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
  /** PCs that it had removed, and that still ask to link: a stolen one removes those that would remove it. */
  disputed?: DeviceView['disputed'];
}

const kinds = { pc: 'PC', phone: 'Phone', browser: 'Browser' };

/**
 * Asks before somebody is removed, and which of the devices go with them that theirs had let into the company. Gives
 * those, and which of the disputed ones the person still has; nothing when cancelled.
 */
export function askRemoval(
  { through, disputed = [], ...removal }: Removal,
  theirs: readonly DeviceView[],
  devices: readonly DeviceView[],
): Promise<string[] | undefined> {
  const others = devices.filter(({ self, status }) => !self && status !== 'revoked');
  const left = broughtInBy(
    others,
    theirs.flatMap(({ n }) => n ?? []),
  );
  if (left.length + disputed.length === 0) return confirmWithChecks({ ...removal, danger: true });
  const goesToo = left.map(({ id, name, kind, userName, pairedAt }) => {
    const since = pairedAt === undefined ? undefined : `Joined ${relativeTime(pairedAt)}`;
    return { value: id, label: name, hint: presentTexts([kinds[kind], userName, since]).join(' · ') };
  });
  const comesBack = disputed.map(({ id, name }) => {
    return { value: id, label: `I still have ${name}`, hint: `${through} removed it. Ticked, it may link again` };
  });
  const note = left.length > 0 ? `${through} let these in. Tick what goes too:` : undefined;
  return confirmWithChecks({ ...removal, note, checks: [...goesToo, ...comesBack], danger: true });
}

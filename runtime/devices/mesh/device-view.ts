import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { type DeviceStatus, isPaired } from '../../../common/devices/device-status.ts';
import {
  type Device,
  type DeviceView,
  isOtherPc,
  type LinkStats,
  type PcView,
  withoutPublicKey,
} from '../../../common/records/device.ts';
import type { UserEntry } from '../../../common/records/numbers.ts';

/** What `devices.list` adds, and no event tells. */
type OfList = 'behind' | 'untaken' | 'disputed' | 'former' | 'takeovers';

interface LiveFacts {
  link?: 'full' | 'outdated';
  findsUsOutdated?: boolean;
  isUnreachable: boolean;
  /** Of a phone or browser: at another PC of the person. */
  isOpenElsewhere: boolean;
  stats?: LinkStats;
  owner?: Pick<UserEntry, 'name' | 'ref' | 'status'>;
  isUnclaimed?: boolean;
  isOfCompany: boolean;
  isOfFirm: boolean;
}

/** A device as the page shows it: its row, and how the link to it stands now. */
export function viewOf(device: Device, live: LiveFacts): DeviceView {
  const { link, findsUsOutdated, isUnclaimed, isOfCompany, isOfFirm, stats, owner } = live;
  const { version } = device.caps;
  const facts = {
    userName: owner?.name,
    ownerId: device.personId || owner?.ref,
    unclaimed: isUnclaimed || undefined,
    ofCompany: isOfCompany || undefined,
    ofFirm: isOfFirm || undefined,
    link: stats,
    outdated: link === 'outdated' ? dropUndefined({ version }) : undefined,
    findsUsOutdated: findsUsOutdated || undefined,
  } satisfies EachField<Omit<PcView, keyof Device | OfList>>;
  return dropUndefined({
    ...withoutPublicKey(device),
    // Whoever has left is out with their phones and browsers; their PC is removed by itself.
    status: device.kind !== 'pc' && owner?.status === 'removed' ? 'revoked' : statusOf(device, live),
    ...facts,
  });
}

function statusOf(device: Device, { link, isUnreachable, isOpenElsewhere }: LiveFacts): DeviceStatus {
  if (device.revokedAt !== undefined) return 'revoked';
  if (device.self) return 'online';
  if (!isOtherPc(device)) return isOpenElsewhere && isPaired(device) ? 'online' : device.status;
  if (link === 'full') return 'online';
  return link === 'outdated' || isUnreachable ? 'offline' : 'connecting';
}

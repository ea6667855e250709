import { desktopApi } from '../../foundation/hosts.ts';
import type { DeviceKind } from './recording-kind.ts';

/** The desktop app lets its page open a device only when it was told before. */
export async function armMedia(kinds: DeviceKind[]): Promise<void> {
  await Promise.resolve()
    .then(() => desktopApi?.armMedia?.(kinds))
    .catch(() => {});
}

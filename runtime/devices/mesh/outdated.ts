import { OstrelError } from '../../../common/errors.ts';
import type { Device } from '../../../common/records/device.ts';
import { cleanDeviceName } from './device-info.ts';

/** For an agent or person here who called a PC that runs an older version. */
export function pcOutdated(device: Device | undefined, name = device?.name): OstrelError {
  const version = device?.caps.version;
  const shown = cleanDeviceName(name) || 'That PC';
  const runs = version ? `Tamsel ${version}` : 'an older Tamsel';
  return new OstrelError(
    'unavailable',
    `${shown} runs ${runs}, older than this PC links with – it links only for its update. Update Tamsel on ${shown} (Settings › Devices › Update, or on that PC).`,
    { details: { deviceId: device?.id, reachable: false, outdated: version || true } },
  );
}

/** Read by the person at that older PC, when it calls this one. */
export function callerOutdated(self: Device | undefined): OstrelError {
  const version = self?.caps.version;
  const shown = cleanDeviceName(self?.name) || 'The other PC';
  const release = version ? ` (Tamsel ${version})` : '';
  return new OstrelError(
    'unavailable',
    `${shown}${release} links only with a Tamsel of its release or newer: update Tamsel on this PC (Settings › About) – until then this link carries only the update.`,
    { details: { reachable: false, callerOutdated: true } },
  );
}

/** Whether the other PC refused a call because this one runs an older version. */
export function isTooOldFor(error: unknown): boolean {
  return error instanceof OstrelError && error.details?.callerOutdated === true;
}

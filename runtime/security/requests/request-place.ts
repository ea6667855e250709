import { statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { RequestPlace } from '../../../common/records/security-request.ts';
import { appKey } from '../../../common/security/security-settings.ts';
import { normalizeHost } from '../../../common/web-hosts.ts';
import type { GateStep } from '../gate/gate-request.ts';
import { realPathReadings } from '../real-path.ts';

/** What "Always: <place>" would open; never a whole drive. */
export function requestPlace(step: GateStep, workspace: string): RequestPlace | undefined {
  const { capability, site = '', app = '', login, connector } = step;
  const placeOf = (kind: RequestPlace['kind'], value: string) => (value ? { kind, value } : undefined);
  if (login) return placeOf('login', `${login.label} on ${login.site}`);
  if (connector) return placeOf('connector', connector.name);
  if (capability === 'web') return placeOf('site', normalizeHost(site));
  if (capability === 'computer') return placeOf('app', appKey(app));
  const file = fileAt(step, workspace);
  return file && file.folder !== dirname(file.folder) ? placeOf('folder', file.folder) : undefined;
}

/**
 * Names the steps that one answer may settle for a turn, widest first: those in one folder, on one site or with one app.
 * A folder read as a whole stands for the files in it too. Hidden files keep keys and settings, so each is a question of
 * its own.
 */
export function seriesKeys(step: GateStep, workspace: string): string[] {
  const { capability, connector } = step;
  const place = requestPlace(step, workspace);
  if (!place || !['read', 'write', 'web'].includes(capability)) return [];
  const key = `${capability} ${connector?.key ?? place.value}`;
  if (place.kind !== 'folder') return [key];
  const { real, folder } = fileAt(step, workspace) ?? {};
  if (real === folder) return capability === 'read' ? [`${key} as a whole`, key] : [];
  return basename(real ?? '.').startsWith('.') ? [] : [key];
}

/** Nothing for a path with two meanings: the person could not be told which place they open. */
function fileAt({ capability, path, elsewhere }: GateStep, workspace: string) {
  if (!path || elsewhere || (capability !== 'read' && capability !== 'write')) return undefined;
  const [real, other] = realPathReadings(path, workspace);
  if (!real || other) return undefined;
  const isFolder = attempt(() => statSync(real).isDirectory()) ?? false;
  return { real, folder: isFolder ? real : dirname(real) };
}

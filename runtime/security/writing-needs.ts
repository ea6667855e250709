import { asObject, trimmed, tryParseJson } from '../../common/json.ts';
import { writtenConnectors } from '../connectors/files/written-connectors.ts';
import type { Services } from '../services.ts';
import type { Need } from '../tools/tool-definition.ts';
import { isAgentManifest } from './agent-places.ts';
import { rewritesProviders } from './moves-keys.ts';

/**
 * What an agent needs, beyond the right to write, for a text in a file that the app obeys: it may send keys elsewhere,
 * start programs or open a folder. Without `text`, what the file will hold is not known.
 */
export function writingNeeds(services: Services, path: string, text?: string): Need[] {
  const needs: Need[] = rewritesProviders(services, path, text) ? [{ capability: 'accounts' }] : [];
  if (text === undefined) return needs;
  const home = isAgentManifest(services.paths, path) && trimmed(asObject(tryParseJson(text)).home);
  return [
    ...needs,
    ...(home ? [{ capability: 'read', path: home } as const] : []),
    ...services.apps.consent.needs(writtenConnectors(services.paths, path, text)),
  ];
}

/** Once the needs of this text were met, or for the person: what it sets up may take effect. */
export function allowWritten({ apps, paths }: Pick<Services, 'apps' | 'paths'>, path: string, text: string): void {
  apps.consent.allow(writtenConnectors(paths, path, text));
}

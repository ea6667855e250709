import { statSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import { asObject, trimmed, tryParseJson } from '../../common/json.ts';
import { mebibyte } from '../../common/sizes.ts';
import { normalizeText } from '../../common/text/normalize-text.ts';
import { readFileSync } from '../../machine/files/open-file.ts';
import { homeProjectText } from '../org/agents/home-project-text.ts';
import type { Services } from '../services.ts';
import { writtenConnectors } from '../storage/connectors/written-connectors.ts';
import type { Need } from '../tools/tool-definition.ts';
import { isAgentManifest } from './agent-places.ts';
import { writtenSettingsNeeds } from './settings-needs.ts';

/**
 * What an agent needs, beyond the right to write, to put a text into a file that the app obeys: it may send keys
 * elsewhere, start programs or open a folder.
 */
export function writingNeeds(
  services: Pick<Services, 'paths' | 'settings' | 'apps'>,
  path: string,
  text: string,
  append = false,
): Need[] {
  const { paths } = services;
  const old = () => (statSync(path).size <= mebibyte ? readFileSync(path, 'utf8') : '');
  const before = append ? (attempt(old) ?? '') : '';
  const needs = writtenSettingsNeeds(services, path, before + text);
  if (isAgentManifest(paths, path)) {
    const home = trimmed(asObject(tryParseJson(normalizeText(before + text))).home);
    if (home) needs.push({ capability: 'read', path: home, about: homeProjectText(home) });
  }
  return [
    ...needs,
    // What is appended to a connector file waits until the person allows it.
    ...(append ? [] : services.apps.consent.needs(writtenConnectors(paths, path, text))),
    ...services.apps.stopNeeds(path, before + text),
  ];
}

/** Once the needs of this text were met, or for the person: what it sets up may take effect. */
export function allowWritten({ apps, paths }: Pick<Services, 'apps' | 'paths'>, path: string, text: string): void {
  apps.consent.allow(writtenConnectors(paths, path, text));
}

import { join } from 'node:path';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import { type SecurityTopic, securityTextPath, teamVariantTopics } from '../../../common/security/security-topics.ts';
import type { Services } from '../../services.ts';
import { readSecurityFile, textOf } from './text-files.ts';

const shipped = new Map<string, string>();

/** The text that applies while the company has none of its own, with "{{name}}" still in it. */
export function standardSecurityText(services: Services, mode: SecurityMode, topic: SecurityTopic): string {
  const forTeam = teamVariantTopics.includes(topic) && services.settings.get().security?.pcUse === 'team';
  const read = (variant?: 'team') =>
    shippedText(join(services.paths.resources, securityTextPath(mode, topic, variant)));
  return (forTeam && read('team')) || read();
}

function shippedText(file: string): string {
  const text = shipped.get(file) ?? textOf(readSecurityFile(file)) ?? '';
  shipped.set(file, text);
  return text;
}

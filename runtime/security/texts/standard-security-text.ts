import type { SecurityMode } from '../../../common/security/security-settings.ts';
import { type SecurityTopic, securityTextPath, teamVariantTopics } from '../../../common/security/security-topics.ts';
import type { Services } from '../../services.ts';

/** The text that applies while the company has none of its own, with "{{name}}" still in it. */
export function standardSecurityText({ settings, texts }: Services, mode: SecurityMode, topic: SecurityTopic): string {
  const forTeam = teamVariantTopics.includes(topic) && settings.get().security?.pcUse === 'team';
  const read = (variant?: 'team') => texts.standard(securityTextPath(mode, topic, variant))?.text.trim() ?? '';
  return (forTeam && read('team')) || read();
}

import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { takes } from '../schema.ts';

export function addSpeechLanguage(registry: RpcRegistry): void {
  registry.add(
    'todos.speechLanguage',
    { agent: 'open', params: takes('The language tag for speech input.') },
    (_, { services }) => ({ language: languageTag(services.settings.get().profile.language) }),
  );
}

function languageTag(setting: string): string | null {
  const tag = setting.trim().replaceAll('_', '-');
  if (setting.length > 64 || !/^[a-z]{2,8}(-[a-z\d]{1,8})*$/i.test(tag)) return null;
  try {
    const { baseName } = new Intl.Locale(tag);
    return /^und(-|$)/.test(baseName) ? null : baseName;
  } catch {
    return null;
  }
}

import type { Handler } from '../registrar.ts';

export const getSpeechLanguage: Handler<'todos.speechLanguage'> = (_, { services }) => ({
  language: languageTag(services.settings.get().profile.language),
});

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

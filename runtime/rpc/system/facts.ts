import { idMoves } from '../../numbers/restamp/id-moves.ts';
import { readTheme } from '../../storage/custom/theme.ts';
import { pathHereOrThere } from '../../sync/far/paths/ask-pc.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

export const getResources: Handler<'system.resources'> = (_, { extras }) => extras.system.resources();

/** A colleague learns nothing of the PC's folders, addresses or notices. */
export const getSystemInfo: Handler<'system.info'> = (_, context) => {
  const facts = context.extras.system.info();
  return colleagueCallerOf(context) ? { version: facts.version, startedAt: facts.startedAt } : facts;
};

export const getIdMoves: Handler<'system.idMoves'> = (_, { services }) => idMoves(services.db);

export const getRoot: Handler<'system.root'> = (params, context) => pathHereOrThere('root', params, context);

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

export const getTheme: Handler<'theme.get'> = (_, { services }) => ({
  css: readTheme(services.paths.data, services.log),
});

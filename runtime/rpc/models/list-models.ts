import { routingOf } from '../../../common/models/routing-choice.ts';
import { requirePerson } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';

export const listModels: Handler<'models.list'> = async ({ refresh }, { services: { catalog } }) => {
  if (refresh) await catalog.refresh({ force: true });
  return catalog.list();
};

/** A colleague picks a model for dictation only, and learns nothing of the accounts. */
export const listModelsForPerson: Handler<'models.list'> = (_, context) => {
  requirePerson(context);
  const { settings, catalog } = context.services;
  if (routingOf(settings.get().routing, 'stt') === 'off') return [];
  return catalog
    .list()
    .filter(({ functions }) => functions?.includes('stt'))
    .map((model) => ({ ...model, accounts: [], strengths: {}, functions: ['stt'] }));
};

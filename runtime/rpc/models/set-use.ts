import { throwBadRequest } from '../../../common/errors.ts';
import { canBeOff, modelUses } from '../../../common/models/model-uses.ts';
import { routingForUse } from '../../../common/models/routing-for-use.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { modelUsesReport } from '../../models/uses/model-uses-report.ts';
import type { Handler } from '../registrar.ts';

export const setUse: Handler<'models.setUse'> = (params, { services }) => {
  const use =
    modelUses.find((known) => known === params.use) ?? throwBadRequest(`use is one of ${modelUses.join(', ')}.`);
  const value = params.value.trim() || throwBadRequest("value is a value from the use's choices (models.uses).");
  if (value === 'off' && !canBeOff(use)) throwBadRequest(`${use} cannot be turned off.`);

  const { download, ...patch } = routingForUse(use, value, services.localSpeech.offers());
  services.settings.update(patch);
  if (download) {
    const pull = () => services.stt.pullLocal(download);
    void guardedAsync(services.log, 'local model download did not start', pull, { model: download });
  }
  return modelUsesReport(services);
};

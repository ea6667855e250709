import type { LiveActivity } from '../../../../common/records/activity.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { effortLabel } from '../../controls/value-texts.ts';
import { modelSource } from '../../data/model-names.ts';
import { modelName } from '../../data/models.ts';

export type ModelFacts = Pick<LiveActivity, 'model' | 'modelName' | 'effort' | 'temperature' | 'temperatureSent'>;

/** "Sonnet · Claude plan · High"; empty without a model. */
export function modelFactsText({ model, modelName: name, effort, temperature, temperatureSent }: ModelFacts): string {
  if (!model) return '';
  return presentTexts([
    name || modelName(model),
    modelSource(model),
    effort && effort !== 'none' && effortLabel(effort),
    temperatureSent && temperature !== undefined && `T ${temperature}`,
  ]).join(' · ');
}

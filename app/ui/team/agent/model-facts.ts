import type { LiveActivity } from '../../../../common/records/activity.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { effortLabel } from '../../controls/value-texts.ts';
import { accountList, modelName, modelOf } from '../../data/models.ts';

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

/** What it is reached by: a connection has the name that the person gave it. */
function modelSource(id: string): string | undefined {
  const model = modelOf(id);
  return accountList.value.find((account) => model?.id.startsWith(`${account.id}:`))?.label ?? model?.source;
}

import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { refusalOfModel } from '../http/refused-model.ts';

const maxModels = 4;

/** Routes and asks anew while the answer is that this model may not be used: the catalog has then left it out. */
export async function pastRefusedModels<Answer extends { result: EngineResult }>(
  routeAndAsk: () => Promise<Answer>,
): Promise<Answer> {
  let answer = await routeAndAsk();
  for (let asked = 1; asked < maxModels && refusalOfModel(answer.result.error); asked++) {
    const next = await routeAndAsk().catch(() => undefined);
    if (!next) break;
    answer = next;
  }
  return answer;
}

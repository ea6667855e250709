import type { Route } from '../../../../common/records/route.ts';
import { boundFailure } from '../why/bound-failure.ts';
import { routeFailure } from '../why/route-failure.ts';
import { answerWith } from './answer.ts';
import { askedModel, askedModelCannotRun, askedNeed, sessionGoesOn } from './asked-steps.ts';
import { capByPinCost, helperDefault, modelInSettings, pickedModel, pinAfterAsk, pinFirst } from './pin-steps.ts';
import { agentRules, helperRules, keepCurrentModel } from './rule-steps.ts';
import type { Step, Weighing } from './weighing.ts';

/** The first step that answers decides. */
const ladder: Step[] = [
  pickedModel,
  sessionGoesOn,
  pinFirst,
  askedNeed,
  askedModel,
  askedModelCannotRun,
  pinAfterAsk,
  modelInSettings,
  helperDefault,
  capByPinCost,
  helperRules,
  keepCurrentModel,
  agentRules,
];

export function climbLadder(weighing: Weighing): Route {
  for (const step of ladder) {
    const choice = step(weighing);
    if (choice) return answerWith(weighing, choice);
  }
  throw weighing.bond ? boundFailure(weighing, weighing.bond) : routeFailure(weighing);
}

import { isInputOp } from '../../common/desktop/hands.ts';
import { markHands } from '../../machine/companies/hands-mark.ts';
import type { ComputerActivity } from './computer-activity.ts';
import type { HelperClient } from './helper/helper-client.ts';

/** Stop holds for every input, whoever sends it. Looking stays open, to the person's own view. */
export function guardedHelper(helper: HelperClient, activity: ComputerActivity, dataDir: string): HelperClient {
  let inputs = 0;
  return {
    call: (op, args, options) =>
      isInputOp(op)
        ? activity.input(options?.signal, (signal) => {
            markHands(dataDir, ++inputs > 0);
            return helper.call(op, args, { ...options, signal }).finally(() => markHands(dataDir, --inputs > 0));
          })
        : helper.call(op, args, options),
    running: () => helper.running(),
    dispose: () => helper.dispose(),
  };
}

import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { msToAnswer } from '../../tools/tool-context.ts';
import { textResult } from '../../tools/tool-result.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import { waitedText } from '../../tools/waits/wait-after-step.ts';
import { phoneCondition, phoneConditions } from '../phone-condition.ts';
import { blockingNote, type PhoneState } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { ofPhone, phoneEffect, serialField } from './tool-parts.ts';

export const waitOnPhoneTool = defineTool({
  name: 'phone.wait',
  description:
    'Waits for the person to unlock their phone, an app to come to the front, or ordinary screen text to appear or disappear. Reports the condition, not screen contents. Does not tap, open apps or wake the screen.',
  fields: {
    for: is.oneOf(phoneConditions),
    value: is.text(200).schema({ minLength: 1 }).maybe().about('App package or name, or ordinary screen text.'),
    timeoutS: is.integer(5, 120).maybe().about('Default 60.'),
    serial: serialField,
  },
  ...ofPhone,
  does: 'reads',
  shows: 'inside',
  waits: true,
  watches: {
    surface: 'phone',
    probe: ({ kind, value }, { args }, context) =>
      phoneCondition(context.services.phoneUse, {
        for: kind === 'text' || kind === 'gone' ? kind : 'app',
        value,
        serial: asText(args.serial) || undefined,
        options: stepOptions(context),
      }),
  },
  describe: (args, context) => phoneEffect(`Wait on the phone for ${args.for}`, context, true),
  async run({ timeoutS = 60, value, serial, ...wait }, context) {
    if (wait.for !== 'unlocked' && !value?.trim()) throwBadRequest('Give a value for app, text or gone.');
    context.status('waiting for the phone');
    let last: PhoneState | undefined;
    const onState = (state: PhoneState) => {
      last = state;
      return state.wrote === true;
    };
    const condition = phoneCondition(context.services.phoneUse, {
      for: wait.for,
      value,
      serial,
      onState,
      options: stepOptions(context),
    });
    const timeoutMs = Math.min(timeoutS * secondMs, msToAnswer(context));
    const { met, afterMs } = await awaitCondition(condition, { timeoutMs, signal: context.signal });
    if (met && last?.wrote) {
      const structured = { met: false, afterMs, wrote: true };
      return { ...textResult('Stopped waiting: the person wrote from the phone bubble.'), structured };
    }
    const note = !met && last && blockingNote(last);
    return {
      ...textResult([waitedText({ met, afterMs }), note].filter(Boolean).join('\n')),
      structured: { met, afterMs },
    };
  },
});

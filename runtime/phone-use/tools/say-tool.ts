import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { textResult } from '../../tools/tool-result.ts';
import { stepOptions } from '../step-options.ts';
import { label, ofPhone, phoneEffect, serialField } from './tool-parts.ts';

export const sayOnPhoneTool = defineTool({
  name: 'phone.say',
  description:
    "Asks the person on their phone, or shows my line there, in the Tamsel app's bubble. ask: true asks for ✓ or ✕; buttons adds custom answers (✕ stays). The reply gives their answer, or none after 60 s. ✓ gives me the phone for this task; when asking, waitFor runs only after ✓.",
  fields: {
    text: is.text(120).schema({ minLength: 1 }).about('Keywords or one short sentence.'),
    ask: is.boolean.maybe(),
    buttons: is
      .list(is.text(40).schema({ minLength: 1 }), 8)
      .maybe()
      .about('My answers to tap, a word or a few each ("✓", "Later", "Send the invoice first").'),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  waitFor: 'phone',
  describe({ text, ask, buttons }, context) {
    const asks = ask || buttons;
    return phoneEffect(
      asks ? `Ask on the phone: "${label(text)}"` : `Show "${label(text)}" on the phone`,
      context,
      true,
    );
  },
  async run({ text, ask, buttons, serial }, context) {
    const answers = buttons ?? (ask ? ['✓'] : undefined);
    context.status(answers ? 'asking on the phone' : 'writing on the phone');
    const said = await context.services.phoneUse.say(serial, text, answers, stepOptions(context));
    if (!answers) return "The bubble shows my line until my next one or the end of this task's phone use.";
    if (said.wrote) {
      const line =
        context.fromPc === undefined
          ? 'their line follows as a chat line'
          : 'as a guest here I am in no chat with them, so their line does not reach me, and I ask them in ours';
      const wrote = `The person wrote in the bubble instead of tapping; ${line}.`;
      return { ...textResult(wrote), structured: { held: true, wrote: true } };
    }
    const { answer = 'none' } = said;
    if (answer === 'yes') {
      return 'The person answered ✓: the phone is mine for this task now. I look at the screen (phone.ui_tree) before my first step.';
    }
    const isOwn = answer !== 'no' && answer !== 'none';
    return { ...textResult(textOf(answer)), structured: { held: true, ...(isOwn && { answer }) } };
  },
});

function textOf(answer: string): string {
  if (answer === 'none') return 'No answer within 60 s – the person did not tap. My phone steps run as usual.';
  if (answer !== 'no') return `The person tapped "${answer}".`;
  return 'The person answered ✕ – not now: they keep the phone for the moment. What I needed from it I ask them for in our chat, and I go on with other work.';
}

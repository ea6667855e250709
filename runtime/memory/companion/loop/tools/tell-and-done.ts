import { trimmed } from '../../../../../common/json.ts';
import type { CompanionTool } from '../loop-context.ts';
import { textsOf } from '../loop-context.ts';

export const loopAgentTell: CompanionTool = {
  name: 'agent.tell',
  args: '{text}',
  line: 'A short note the main AI gets with my answer. I send one when it really helps its work.',
  run(args, { services, told }) {
    const text = trimmed(args.text);
    if (!text) return 'agent.tell needs a text.';
    told.push(services.secrets.redact(text));
    return 'told';
  },
};

export const loopDone: CompanionTool = {
  name: 'done',
  args: '{answer?, show?: [hit refs], note?}',
  line: 'Ends the run. answer is the reply the main AI waits for, also to say plainly that there is nothing; show names the hits worth the main AI seeing; note is one sentence on what the person should hear about what is shown, no advice.',
  run(args, context) {
    const { services, refusedOnce } = context;
    const [answer, show] = [trimmed(args.answer), textsOf(args.show)];
    if (!answer && show.length === 0 && !refusedOnce.has('done')) {
      refusedOnce.add('done');
      return 'The main AI asked and waits for my answer: I end with done and answer, also to say plainly that there is nothing.';
    }
    context.finish = { answer, show, note: services.secrets.redact(trimmed(args.note)) };
    return 'done';
  },
};

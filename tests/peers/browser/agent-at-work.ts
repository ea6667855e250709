import { expect } from 'vitest';
import { stepByStep } from '../../support/step-by-step.ts';
import { talkToModel } from '../../support/talk-to-model.ts';

/** An agent in the middle of a turn: the test takes each of its steps and reads what the agent reads. */
export async function agentAtWork() {
  const { model, say, runsAre, runtime, page } = await talkToModel();
  const { started, use, end } = stepByStep(model);
  await say('There is something to do on the web.');
  await started;

  return {
    runtime,
    use,
    async finish() {
      end();
      await runsAre('done');
    },
    async saveLogin(user: string, password: string) {
      const { fields } = await page.call('secrets.saveGroup', {
        label: user,
        kind: 'login',
        fields: [
          { field: 'username', kind: 'text', value: user },
          { field: 'password', kind: 'password', value: password },
        ],
      });
      const handle = (name: string) => `secret://${fields.find(({ field }) => field === name)?.id}`;
      return { user: handle('username'), password: handle('password') };
    },
    /** All words of the question that comes next, which gets a yes. */
    async allow(): Promise<string> {
      await expect.poll(() => page.call('security.requests')).toHaveLength(1);
      const [request] = await page.call('security.requests');
      await page.call('security.answer', { id: request?.id, answer: 'once' });
      return `${request?.summary}\n${request?.text}`;
    },
  };
}

/** The ref on the first line that begins with these words. */
export function refOf(text: string, words: string): string {
  const line = text.split('\n').find((one) => one.replace(/^[\s+−'-]+/, '').startsWith(words));
  const ref = /\[ref=(\w+)\]/.exec(line ?? '')?.[1];
  if (!ref) throw new Error(`No ${words} in:\n${text}`);
  return ref;
}

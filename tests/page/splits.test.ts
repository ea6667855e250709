import { expect, test } from 'vitest';
import { gate } from '../../fakes/model-server/steps.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { openAgentPages } from './agent-pages.ts';
import { finger, keys, mouse } from './hands.ts';

const part = (title: string) => ({ title, brief: `\nLook at the ${title}.`, needs: 'check' });

test.each([mouse, finger, keys])(
  'by $by, the parts of split work are followed live, one is stopped, and the other brings its result',
  async (hand) => {
    const { runtime, page, model, say, open, region, button, name, agentId } = await openAgentPages(hand.screen);
    const onPhone = hand === finger;
    const offers = gate();
    model.respond = ({ input, results }) => {
      if (input.includes('# Split results')) return 'Noted.';
      if (input.includes('My part #2 of 2')) return { hang: true };
      return results.length > 0 ? [offers, 'The Dock is free.'] : { tool: 'files.list' };
    };
    const split = { goal: 'Choose a venue', parts: [part('offers'), part('prices')] };
    model.reply({ tool: 'tools.call', args: { name: 'agents.split', args: split } }, 'On it.');
    await say('Find a venue.');

    await open(`/team/${agentId}/work`);
    if (onPhone) await hand.press(region('Activity log').getByRole('button', { name: /Split · / }));
    const parts = onPhone
      ? page.getByRole('list', { name: `Splits of ${name}` })
      : page.getByRole('group', { name: `Parts of ${name}` });
    if (onPhone) await hand.press(parts.getByRole('button', { name: /#1 offers GPT/ }));
    await parts.getByRole('button', { name: /^Listed/ }).waitFor();
    expect(await seriousProblems(page)).toEqual([]);
    if (onPhone) expect(await smallTouchTargets(page)).toEqual([]);

    await hand.press(parts.getByRole('button', { name: 'Stop #2 prices' }).first());
    await parts.getByRole('img', { name: 'Stopped' }).first().waitFor();
    await hand.press(region('Now').getByRole('button', { name: '#1 offers', exact: true }));
    await page.getByRole('heading', { name: '#1 offers' }).waitFor();
    await page.getByText('Look at the offers.').first().waitFor();
    expect(await seriousProblems(page)).toEqual([]);
    offers.open();
    await region('Steps').getByText('The Dock is free.').waitFor();
    await page.getByText('Done', { exact: true }).waitFor();
    const [group] = await runtime.call('splits.list', { agentId });
    expect(group!.splits.map(({ status }) => status)).toEqual(['done', 'stopped']);

    await open('/team');
    await hand.press(button(`Show splits of ${name}`));
    await hand.press(page.getByRole('group', { name: /^Choose a venue/ }).getByRole('button', { name: /#2 prices/ }));
    await page.getByText('Stopped by the person.').waitFor();
    expect(await seriousProblems(page)).toEqual([]);
  },
);

import { is } from '../../../../common/fields/is.ts';
import { dotted } from '../../../../common/text/wording.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import { withWhoseWords } from '../../../memory/words/whose-text.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { threadOfTurn } from '../../../visibility/colleague-turn.ts';
import { foldContext, maxHandoverChars } from '../fold/fold-context.ts';
import { guestsContext, openFoldView } from '../fold/fold-view.ts';
import { maxHideIds } from '../fold/hide-items.ts';
import { maxCondensedChars } from '../item-marks.ts';

const itemId = is.text(16).schema({ minLength: 1 }).about('An item id such as t17 or m4.');
const shortText = is.text(maxCondensedChars).schema({ minLength: 1 });

export const foldTool = defineTool({
  name: 'context.fold',
  description:
    "Makes my context smaller from my next turn on: takes items out (hide, or hideBefore an id but keep), puts my own short text in an item's place (condense – shown as condensed; a person's line becomes keywords) or leaves a hand-over to myself that stays whole. Nothing is lost: context.restore brings any item back; context.list shows the ids. My newest turn and the person's open words stay as they are.",
  fields: {
    hide: is.list(itemId, maxHideIds).maybe().about('Items I no longer need.'),
    hideBefore: itemId.maybe().about('Everything older than this item …'),
    keep: is.list(itemId, maxHideIds).maybe().about('… but these.'),
    condense: is
      .list(is.record({ id: itemId, text: shortText }), 20)
      .maybe()
      .about("My short text in an item's place: every value that matters kept, at most 60 % of the original."),
    handover: is
      .text(maxHandoverChars)
      .maybe()
      .about(
        'What I work on and for whom, what I decided, the exact names, paths and values I need again, what I do next.',
      ),
  },
  category: 'think',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  refusedToGuests: guestsContext,
  describe: ({ hide, hideBefore, condense, handover }) =>
    reversibleEffect(
      dotted([
        'Fold my context',
        hide && hide.length > 0 && `hide ${hide.length}`,
        hideBefore && `before ${hideBefore}`,
        condense && condense.length > 0 && `condense ${condense.length}`,
        handover && 'hand-over',
      ]),
    ),
  async run({ condense = [], handover, ...pick }, context) {
    const { services, agent, runId, conversationId } = context;
    // What colleagues had noted is still theirs in the agent's own short words.
    const signed = (text: string) => withWhoseWords(services, text, { agentId: agent.id, runId, conversationId });
    const texts = await Promise.all(condense.map(async ({ id, text }) => ({ id, text: await signed(text) })));
    const kept = handover?.trim() ? await signed(handover) : undefined;
    // A thread may hold thousands of items.
    await nextRound();
    const view = await openFoldView(services, agent.id, threadOfTurn(services, context));
    await nextRound();
    return typeof view === 'string' ? view : foldContext(view, runId, { ...pick, condense: texts, handover: kept });
  },
});

import { is } from '../fields/is.ts';
import { readString } from '../fields/params.ts';
import type { AgentPromptView, TextEntry, TextFeedState } from '../records/text-entry.ts';
import { method, reading, repeatable } from './method.ts';

export const plainTextMax = 65_536;

/** Null removes the copy, so that the text above it stands again. */
const textOrNull = is
  .field<string | null>({ type: ['string', 'null'] }, (params, key) =>
    params[key] === null ? null : readString(params, key, { max: plainTextMax, allowEmpty: true, multiline: true }),
  )
  .words();

/** The text as it was when the caller began to change it. What others wrote since stays, or the save is refused. */
const over = is.lines(plainTextMax, { allowEmpty: true }).maybe();

export const textMethods = {
  'texts.feed': reading<TextFeedState>().takesOnly('The state of the feed of standard texts.'),
  'texts.check': repeatable<TextFeedState>().takesOnly('Looks for newer standard texts now.'),
  'texts.company': reading<TextEntry[]>().takesOnly("The company's prompt texts, each with its standard."),
  'texts.setCompany': repeatable<TextEntry>().takesOnly(
    'Saves the company\'s copy of the text "how", "company-how" or "language"; null brings the standard back.',
    { id: is.text(64), text: textOrNull, over },
  ),
  'agents.prompt': method<AgentPromptView>().takesOnly(
    "An agent's system prompt as it reads now, with the texts that can be edited.",
    { agentId: is.id },
  ),
  'agents.setText': method<TextEntry>().takesOnly(
    "Saves an agent's own text: how, system, language, security/trust/<topic> or human; null removes it.",
    { agentId: is.id, id: is.text(64), text: textOrNull, over },
  ),
};

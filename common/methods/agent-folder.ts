import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { homeMax } from '../records/agent.ts';
import type { AgentFolderInfo, HomeState } from '../records/agent-folder-info.ts';
import { humanTextMax } from '../records/agent-folder-info.ts';
import { method } from './method.ts';

export const agentFolderMethods = {
  'agents.core': method<AgentFolderInfo>().takesOnly(
    "The state of an agent's folder: SYSTEM.md, HUMAN.md, home project and main skills.",
    { agentId: is.agentId },
  ),
  'agents.setHome': method<{ home?: HomeState }>().takesOnly(
    "Sets the folder where an agent's turns start; null or an empty text clears it.",
    {
      agentId: is.agentId,
      home: is
        .field<string | undefined, string | null>({ type: ['string', 'null'] }, (params, key) => {
          if (params[key] === undefined) rejectParam(key, 'a folder path, or null to clear it');
          return is.text(homeMax, { allowEmpty: true }).maybe().read(params, key);
        })
        .unlisted(),
    },
  ),
  'agents.setHuman': method<{ human: string }>().takesOnly("Saves the person's own lines to an agent (HUMAN.md).", {
    agentId: is.agentId,
    text: is.words(humanTextMax, { allowEmpty: true }),
    /** The text that the person changed. What others have written since stays beside it. */
    over: is.lines(humanTextMax, { allowEmpty: true }).maybe(),
  }),
};

import { is } from '../../../common/fields/is.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { asLines, dotted } from '../../../common/text/wording.ts';
import { utcDay } from '../../../common/time/time-texts.ts';
import { homeNoteReader, toldAtHomeText } from '../../models/home/home-notes.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { restLine, skipField } from '../../tools/list-part.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { filledText } from '../../tools/tool-fields.ts';
import type { ToolCallResult } from '../../tools/tool-result.ts';
import { errorResult, textResult } from '../../tools/tool-result.ts';
import { colleagueView, refusedToColleagues } from '../../visibility/colleague-turn.ts';
import { seesNote, seesPlace } from '../colleagues/colleague-memory.ts';
import { wholeNoteAt } from '../finder/note-reader.ts';
import { mostFiles } from '../folder/browse-folder.ts';
import { forgetForAgent } from '../knowledge/forget-everywhere.ts';
import { sourceBesideNames } from '../words/said-by.ts';
import { browseMemory, browseText, openPart } from './browse-text.ts';

export const browseMemoryTool = defineTool({
  name: 'memory.browse',
  description:
    'Shows a folder of the memory tree: its subfolders and newest files. Each file with title, kind, date and description.',
  fields: {
    folder: is.text(512).maybe().about('Default the top: company, branches, agents, references.'),
    ...skipField,
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: ({ folder = '' }) => reversibleEffect(`Browse memory ${cutText(folder, 60)}`.trim()),
  refusedNow({ services, runId }, { folder = '' }) {
    const colleagues = colleagueView(services, runId);
    const path = colleagues && services.knowledge.memory.rel(folder);
    return path && !seesPlace(services, colleagues, path) ? `${colleagues.why}. Not memory/${path}.` : undefined;
  },
  async run(args, { services, agent, runId }) {
    const { folder, skip } = args;
    const colleagues = colleagueView(services, runId);
    const all = browseMemory(services, { agentId: agent.id, runId }, folder, { skip });
    const view = colleagues ? await openPart(services, colleagues, all) : all;
    return { ...textResult(browseText(view, restLine({ tool: 'memory.browse', args }, mostFiles))), structured: view };
  },
});

export const readMemoryTool = defineTool({
  name: 'memory.read',
  description: 'Reads one memory file with its title, description, kind, tags, date, source and text.',
  fields: { path: filledText(512) },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: ({ path }) => reversibleEffect(`Read memory ${cutText(path, 60)}`, path),
  refusedNow: (context, { path }) => whyClosed(context, path),
  run({ path }, { services, agent, runId }) {
    const whole = wholeNoteAt(services, { agentId: agent.id, runId }, path);
    if (!whole) return noMemoryFile(path);
    const { note } = whole;
    const facts = dotted([
      note.kind,
      note.tags?.join(', '),
      utcDay(note.updated),
      ...whole.facts,
      note.source && sourceBesideNames(note.source),
    ]);
    return {
      ...textResult(`${asLines([`${note.title} (${facts})`, note.description])}\n\n${note.text}`),
      structured: note,
    };
  },
});

export const forgetMemoryTool = defineTool({
  name: 'memory.forget',
  description:
    'Deletes a memory file with its old versions. Chats and contexts keep its words: what the person wants gone for good goes as the skill memory says.',
  fields: { path: filledText(512) },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  describe: ({ path }) => reversibleEffect(`Forget memory ${cutText(path, 60)}`, path),
  refusedNow: refusedToColleagues,
  run: async ({ path }, { services }) => ((await forgetForAgent(services, path)) ? { ok: true } : noMemoryFile(path)),
});

/** Why this turn may not know the note. */
export function whyClosed({ services, agent, runId }: ToolContext, path: string): string | undefined {
  const mayRead = homeNoteReader(services, { agentId: agent.id, runId });
  if (!mayRead(services.knowledge.memory.fileRel(path))) return `${toldAtHomeText} Not ${path}.`;
  const view = colleagueView(services, runId);
  return view && !seesNote(services, view, path) ? `${view.why}. Not ${path}.` : undefined;
}

function noMemoryFile(path: string): ToolCallResult {
  return errorResult(`No memory file ${cutText(path, 200)}.`);
}

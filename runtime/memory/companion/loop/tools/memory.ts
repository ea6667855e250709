import type { EachField } from '../../../../../common/columns.ts';
import { isGiven, trimmed } from '../../../../../common/json.ts';
import { noteKinds } from '../../../../../common/records/knowledge.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { asLines } from '../../../../../common/text/wording.ts';
import { besideTurns, noteFolderFor, writesOn } from '../../../../models/home/home-notes.ts';
import type { Services } from '../../../../services.ts';
import { folderOf } from '../../../../storage/memory-paths.ts';
import { wholeNoteAt } from '../../../finder/note-reader.ts';
import { noteItem } from '../../../folder/note-item.ts';
import { scopeFolder } from '../../../folder/scopes.ts';
import { forgetForAgent } from '../../../knowledge/forget-everywhere.ts';
import type { MemoryWrite } from '../../../knowledge/note-store.ts';
import { browseMemory, browseText } from '../../../tools/browse-text.ts';
import { noteFacts, wordsOfNote } from '../../../words/note-facts.ts';
import { wordJaccard } from '../../../words/text-similarity.ts';
import { sourceOfText } from '../../../words/whose-text.ts';
import { isFixedNote, isGrounded, noteSource, subconsciousId } from '../../author.ts';
import { shownText, withDots } from '../../texts.ts';
import type { CompanionTool, LoopContext } from '../loop-context.ts';
import { textsOf } from '../loop-context.ts';
import { textWindow } from './text-window.ts';

const closeTitleShare = 0.4;
/** In others' turns, there is no companion. */
const ownersTurn = { runId: undefined };

export const loopMemoryBrowse: CompanionTool = {
  name: 'memory.browse',
  args: '{folder?}',
  line: "A memory folder: its description, subfolders and file titles (with a file's description when it has one).",
  run: ({ folder }, { services, agent }) =>
    withDots(services.secrets.redact(browseText(browseMemory(services, besideTurns(agent.id), trimmed(folder)))), 3000),
};

export const loopMemoryRead: CompanionTool = {
  name: 'memory.read',
  args: '{path, from?}',
  line: 'One memory file, 3,600 characters at a time from the character given.',
  run(args, { services, agent }) {
    const path = trimmed(args.path);
    if (!path) return 'memory.read needs a path.';
    const whole = wholeNoteAt(services, besideTurns(agent.id), path);
    if (!whole) return `No memory file ${path}.`;
    const { note, facts } = whole;
    return textWindow(services, asLines([note.title, ...facts, note.description, note.text]), args.from);
  },
};

export const loopMemoryWrite: CompanionTool = {
  name: 'memory.write',
  args: '{title, text, folder? or path?, kind?, tags?}',
  line: "Writes one memory file: a new one in folder (default the agent's own), or the file at path updated. It is findable at once.",
  async run(args, context) {
    const { services, agent, saw, conversationId } = context;
    const { knowledge, secrets } = services;
    const [title, text] = [firstChars(secrets.redact(trimmed(args.title)), 160), trimmed(args.text)];
    if (!title || !text) return 'memory.write needs a title and a text.';
    if (saw !== undefined && !isGrounded(saw, title, text))
      return 'Not written: most of this text is not in what happened or in what my tools returned. Memory holds what was said here, in the language of the exchange.';

    const named = trimmed(args.path);
    const writer = besideTurns(agent.id);
    const given = writesOn(services, writer, named) ? named : '';
    const wanted = folderOf(named) || trimmed(args.folder) || scopeFolder('agent', agent.id);
    const folder = given ? '' : noteFolderFor(services, writer, knowledge.memory.rel(wanted));
    const path = given || knowledge.memory.slot(folder, title);
    const refusal = fixedRefusal(services, path) ?? (given ? undefined : closeTitleRefusal(context, folder, title));
    if (refusal) return refusal;
    const written = knowledge.memoryWrite({
      path,
      title,
      text,
      kind: noteKinds.find((kind) => kind === args.kind),
      tags: isGiven(args.tags) ? textsOf(args.tags) : undefined,
      source: await sourceOfText(services, `${title} ${text}`, noteSource(context), {
        agentId: agent.id,
        conversationId,
      }),
      validTo: 'unless past',
      by: subconsciousId,
      // It sets none of these, and an empty list takes off its tags.
      description: undefined,
      confidence: undefined,
      validFrom: undefined,
      without: undefined,
    } satisfies EachField<Omit<MemoryWrite, 'folder'>>);
    const { outcome, path: place, replaced } = written;
    const before =
      replaced &&
      `\nIt no longer says: ${shownText(services, wordsOfNote(replaced, noteFacts(services, ownersTurn)(replaced)), 1000)}`;
    return `${outcome}: ${place}${before ?? ''}`;
  },
};

export const loopMemoryForget: CompanionTool = {
  name: 'memory.forget',
  args: '{path}',
  line: 'Removes one memory file that is wrong or no longer true.',
  async run(args, { services }) {
    const path = trimmed(args.path);
    if (!path) return 'memory.forget needs a path.';
    const refusal = fixedRefusal(services, path);
    if (refusal) return refusal;
    return (await forgetForAgent(services, path)) ? `forgotten: ${path}` : `No memory file ${path}.`;
  },
};

/** Also for a file that is not there yet: a new pinned note would stand in every prompt. */
function fixedRefusal({ knowledge }: Services, given: string): string | undefined {
  const path = knowledge.memory.fileRel(given);
  const { kind } = knowledge.memory.read(path) ?? {};
  // Some file systems take no notice of case.
  const isFixed = isFixedNote(noteItem({ path: path.toLowerCase(), kind, title: '', text: '', updated: 0 }));
  return isFixed ? `Not changed: ${path} is pinned or a reference, and those I leave to the main AI.` : undefined;
}

function closeTitleRefusal(
  { services, agent, refusedOnce }: LoopContext,
  folder: string,
  title: string,
): string | undefined {
  if (refusedOnce.has(`title:${title}`)) return undefined;
  refusedOnce.add(`title:${title}`);
  const close = browseMemory(services, besideTurns(agent.id), folder).files.find(
    (file) => wordJaccard(file.title, title) >= closeTitleShare,
  );
  if (!close) return undefined;
  const says = shownText(services, services.knowledge.memoryRead(close.path)?.text || close.title, 400);
  return `Not written yet: ${close.path} has a close title. It says: ${says}\nIf it is the same thing, I update that file with path or leave it. If it is another fact, I write this again, under another title than that file has.`;
}

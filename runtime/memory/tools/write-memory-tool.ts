import { calledBy } from '../../../common/chats/mentions.ts';
import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { meantBy, severalText } from '../../../common/named.ts';
import { type KnowledgeItem, noteKinds } from '../../../common/records/knowledge.ts';
import type { Message } from '../../../common/records/message.ts';
import { messageMark, peopleMark, sourceAsGiven } from '../../../common/records/note-marks.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { foldForMatch } from '../../../common/text/keywords.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { joined, quoted } from '../../../common/text/wording.ts';
import { parseWhen } from '../../../common/time/parse-when.ts';
import { isToldAtHome, noteFolderFor, writesOn } from '../../models/home/home-notes.ts';
import type { Services } from '../../services.ts';
import { folderFor, folderOf, type NoteFolder, noteId, notePath } from '../../storage/memory-paths.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { refusedAfter } from '../../tools/tool-result.ts';
import { type ColleagueView, colleagueView, refusedToColleagues } from '../../visibility/colleague-turn.ts';
import { agentsFor, readerOfTurn, spacesFor } from '../../visibility/company-lists.ts';
import { noteOpener, sourceOfOthers, writesMemory } from '../colleagues/colleague-memory.ts';
import { processName, scopeFolder, websiteHost, whyIdlePin } from '../folder/scopes.ts';
import type { NoteEnd } from '../knowledge/note-end.ts';
import { type MemoryWrite, removableFields } from '../knowledge/note-store.ts';
import type { ReferenceKind } from '../references.ts';
import { referenceKinds, resolveColleague, saveReference } from '../references.ts';
import { noteFacts, wordsOfNote } from '../words/note-facts.ts';
import { type NoteSource, saidBy } from '../words/said-by.ts';
import { sourceOfText } from '../words/whose-text.ts';
import { folderNotes, noteOfTitle } from './folder-notes.ts';

/** Of the words that a note no longer has, in the answer. */
const maxBefore = 4000;

const fields = {
  path: filledText(512).maybe().about('A file to update.'),
  folder: is
    .text(512)
    .maybe()
    .about(
      "Default my own (agents/<me>); company for everyone, branches/<space>, chats/<chat>, company/websites/<host>, company/apps/<process>, company/modes/<mode>, references/<person> for the person's own words, or any topic subfolder.",
    ),
  title: filledText(200),
  text: filledText(50_000),
  description: filledText(300).about('The hint line: when it matters and what it changes.'),
  kind: is
    .oneOf([...noteKinds, ...referenceKinds])
    .maybe()
    .about('In references/: example, reason, goal, exception, style, correction (default example).'),
  audience: is
    .text(120)
    .maybe()
    .about('In references/: whom the person wrote it for, so a later draft for them finds it.'),
  tags: is.list(is.text(), 12).maybe(),
  source: is.text(500).maybe().about('Where it came from, e.g. "message:<id>".'),
  from: is
    .list(is.text(200), 12)
    .maybe()
    .about(
      'The chat lines it is from, as their headers name them: ["1.1.4 #12"]. Whoever reads them all may hear of it from agents. Without them, only those for whom I work now may.',
    ),
  pinned: is.boolean
    .maybe()
    .about(
      'true: in my prompt every turn – for what stays true, kept short; a state that moves I read fresh where it lives. false moves it out.',
    ),
  confidence: is.number().schema({ minimum: 0, maximum: 1 }).maybe().about('0–1.'),
  validFrom: is.text().maybe(),
  validTo: is.text().maybe().about('Ends it at this time; "never" takes away an end that it had.'),
  without: is
    .list(is.oneOf(removableFields), removableFields.length)
    .maybe()
    .about('Takes these off the note that I update: it keeps whatever else I leave out.'),
};

type Args = ReadOf<typeof fields>;

export const writeMemoryTool = defineTool({
  name: 'memory.write',
  description:
    'Keeps one thing a later turn of mine would otherwise not think of – a fact, a wish of the person, a way that worked or failed here – as a short dated note, findable at once. Its description is the hint my later self gets: when it matters and what it changes, in the words such a request would carry. A way of working that needs more than a few lines is a skill (skills.save). The same title in a folder updates that file, and the answer shows what no longer stands there. All else stays beside it: a note that I correct under a new title I name by its path.',
  direct: ['always'],
  fields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  refusedToGuests: ({ path, folder }) =>
    path?.trim() || folder?.trim()
      ? undefined
      : 'My own memory is in my own company: I keep it there. What is for this one names its folder, such as "company".',
  describe: ({ title }) => reversibleEffect(`Write memory ${quoted(title, 60)}`),
  run(args, context) {
    const { services, agent, runId } = context;
    const { memory } = services.knowledge;
    const writer = { agentId: agent.id, runId };
    const named = args.path && memory.fileRel(args.path);
    if (named) checkLiesIn(context, named, args.folder);
    if (named && writesOn(services, writer, named)) return writeNote(args, context);
    const wanted = named
      ? folderOf(named)
      : folderById(context, tidyFolder(args.folder?.trim() || scopeFolder('agent', agent.id)));
    const folder = noteFolderFor(services, writer, memory.rel(wanted));
    const references = /^references(?:\/([^/]+))?$/.exec(folderFor(folder, false));
    return references
      ? writeReference(args, context, references[1])
      : writeNote({ ...args, path: undefined }, context, folder);
  },
});

function tidyFolder(given: string): string {
  const folder = withoutEnd(given.replace(/^\/*(memory(\/+|$))?/, ''), /\//);
  return folder
    .replace(/(?<=^company\/websites\/)(?:[a-z]+:\/\/.*|[^/]+)/, (site) => websiteHost(site) ?? site)
    .replace(/(?<=^company\/apps\/)[^/]+/, (app) => processName(app) ?? app);
}

/** Whoever looks into these folders goes by the ids in them: under a name or a slip, nobody would find a note. */
function folderById({ services, runId }: ToolContext, folder: string): string {
  const { agents, chats } = services;
  const [top = '', named = '', ...rest] = folder.split('/');
  const lookUps = new Map<string, (id: string) => object | undefined>([
    ['agents', (id) => agents.get(id)],
    ['branches', (id) => agents.spaces.get(id)],
    ['chats', (id) => chats.get(id)],
  ]);
  const known = lookUps.get(top);
  if (!named || !known || known(named)) return folder;
  const reader = readerOfTurn(services, runId);
  const meant =
    top === 'agents'
      ? meantBy(named, agentsFor(services, reader), calledBy)
      : meantBy(named, top === 'branches' ? spacesFor(services, reader) : [], ({ name }) => name);
  if (meant.is === 'one') return [top, meant.thing.id, ...rest].join('/');
  if (meant.is === 'several') throwBadRequest(severalText(named, meant.things));
  throwBadRequest(`${top}/ has a folder for each id, and I know none for ${quoted(named, 60)}. Nothing was written.`);
}

/** Models also name the folder in which the file lies. Another one leaves open which of both is meant. */
function checkLiesIn(context: ToolContext, path: string, given = ''): void {
  const folder = given.trim() && folderById(context, tidyFolder(given.trim()));
  if (folder && !path.startsWith(`${folder}/`))
    throwBadRequest(
      `Nothing was written: ${path} is not in ${folder}/. I leave out folder to update that file, or path for a new one there.`,
    );
}

async function writeNote(args: Args, context: ToolContext, folder?: NoteFolder) {
  const { services, agent, runId } = context;
  const { knowledge } = services;
  const { text, description, kind, tags, confidence, without, pinned } = args;
  const view = colleagueView(services, runId);
  const lines = namedLines(context, args.from);
  const place = { agentId: agent.id, runId, conversationId: context.conversationId };
  const source = view
    ? sourceOfOthers(view, lines)
    : await sourceOfText(services, `${args.title} ${text}`, sourceAsGiven(args.source ?? `run:${runId}`), place, lines);
  const { title, same, free } = await placeFor(services, view, { ...args, source }, folder);
  if (asReferenceKind(kind)) throwBadRequest(`${kind} is a reference kind: it goes into references/<person>.`);
  const content = {
    title,
    text,
    description,
    kind,
    tags,
    confidence,
    source,
    by: agent.id,
    without,
    ...validity(args, context),
  } satisfies EachField<Omit<MemoryWrite, 'path' | 'folder'>>;
  const target = args.path ?? same?.id ?? free;
  refuseToColleagues(context, target ?? `${folder}/new`, pinned);
  const idlePin = pinned ? whyIdlePin(knowledge.memory.rel(target ?? `${folder}/new`)) : undefined;
  const { path, outcome, beside, replaced } = knowledge.memoryWrite({ ...content, path: target, folder });
  const kept = beside
    ? `${beside} stays as it is: this is ${saidBy(source)}, who did not say that.`
    : replaced &&
      'What stood there is kept as history. If it was about something else, I write it again under another title.';
  const before =
    replaced &&
    cutText(services.secrets.redact(wordsOfNote(replaced, noteFacts(services, { runId })(replaced))), maxBefore);
  try {
    const note = joined(' ', [kept, idlePin]) || undefined;
    const place = pinned === undefined || idlePin ? path : notePath(knowledge.pin(noteId(path), pinned, agent.id).id);
    return dropUndefined({ ok: true, path: place, outcome, before, note });
  } catch (error) {
    return refusedAfter([`${path} is written`], errorText(error));
  }
}

/** The note of the folder that this one replaces. Others' words get one of their own beside all that they may not change. */
async function placeFor(
  services: Services,
  view: ColleagueView | undefined,
  { title: given, source }: Args & { source: NoteSource },
  folder: string | undefined,
): Promise<{ title: string; same?: KnowledgeItem; free?: string }> {
  if (folder === undefined) return { title: given };
  const notes = await folderNotes(services, folder);
  const isCalled = (title: string) => (note: KnowledgeItem) => foldForMatch(note.title) === foldForMatch(title);
  if (!view) return { title: given, same: noteOfTitle(notes, { title: given, source }) };
  const mayHear = noteOpener(services, view);
  // Two notes of one title would pass for each other in the owner's turns.
  const title = notes.some((note) => !mayHear(note) && isCalled(given)(note)) ? `${given} (${view.names})` : given;
  const mayChange = (note: KnowledgeItem) => writesMemory(services, view, notePath(note.id)) || isCalled(title)(note);
  const open = notes.filter((note) => mayHear(note) && mayChange(note));
  return {
    title,
    same: noteOfTitle(open, { title, source }),
    free: services.knowledge.memory.freeSlot(folder, title),
  };
}

function namedLines(context: ToolContext, named: readonly string[] = []): Message[] {
  return named.map((name) => {
    const [, chatId = '', seq] = /([^\s[]+).*#(\d+)/s.exec(name) ?? [];
    return (
      lineForAgent(context, chatId, Number(seq)) ??
      throwBadRequest(
        `I see no line ${quoted(name, 60)}: in from stands a line's chat and number, "1.1.4 #12". Nothing was written.`,
      )
    );
  });
}

function lineForAgent({ services, agent, runId }: ToolContext, chatId: string, seq: number): Message | undefined {
  const { chats } = services;
  if (!(seq > 0) || !chats.isMember(chatId, agent.id)) return undefined;
  const line = chats.messages(chatId, { afterSeq: seq - 1, limit: 1 }).find((one) => one.seq === seq);
  return line && (colleagueView(services, runId)?.reads(line) ?? true) ? line : undefined;
}

function writeReference(args: Args, context: ToolContext, person?: string) {
  const { services, agent, runId } = context;
  const view = colleagueView(services, runId);
  const { title: situation, text, audience, source = '' } = args;
  const kind =
    asReferenceKind(args.kind ?? 'example') ??
    throwBadRequest(`In references/ the kind is one of ${referenceKinds.join(', ')}.`);
  const lines = namedLines(context, args.from);
  const subject = resolveColleague(services, person);
  refuseToColleagues(context, `${scopeFolder('reference', subject)}/new`);
  const { id, title } = saveReference(services.knowledge, {
    kind,
    text,
    situation,
    audience,
    subject,
    messageId: /^message:(.+)$/.exec(source.trim())?.[1],
    marks: lines.length > 0 ? lines.map(({ id }) => messageMark(id)) : view && [peopleMark(view.people)],
    by: agent.id,
    toldAtHome: isToldAtHome(services, { agentId: agent.id, runId }),
    ...validity(args, context),
  });
  const path = notePath(id);
  return dropUndefined({ ok: true, path, outcome: 'created', title, note: args.pinned ? whyIdlePin(path) : undefined });
}

/** What a colleague says may be noted, but neither in everybody's prompt nor as another person's word. */
function refuseToColleagues(context: ToolContext, path: string, pins = false): void {
  const { services, runId } = context;
  const view = colleagueView(services, runId);
  if (!view || (!pins && writesMemory(services, view, services.knowledge.memory.rel(path)))) return;
  const open = context.agent.ofCompany ? 'my own folder' : 'company/';
  throw new OstrelError(
    'forbidden',
    `${refusedToColleagues(context)} A new note in ${open} or the folder of this chat, not pinned, is open to me.`,
  );
}

function asReferenceKind(kind: string | undefined): ReferenceKind | undefined {
  return referenceKinds.find((each) => each === kind);
}

/** A time that cannot be read is refused: dropped, it would leave a note that never ends. */
function validity(args: Args, { services }: ToolContext): { validFrom: number | undefined; validTo: NoteEnd } {
  const timeOf = (field: 'validFrom' | 'validTo') => {
    const text = args[field]?.trim();
    if (!text) return undefined;
    return (
      parseWhen(text, services.clock.now(), personZone(services)) ??
      throwBadRequest(
        `I cannot read ${field} ${quoted(text, 80)}: I give a time such as 2030-05-31T18:00 or "in 3 days". Nothing was written.`,
      )
    );
  };
  const isNever = args.validTo?.trim().toLowerCase() === 'never';
  return { validFrom: timeOf('validFrom'), validTo: isNever ? 'never' : (timeOf('validTo') ?? 'unless past') };
}

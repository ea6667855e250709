import { rm } from 'node:fs/promises';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId, isFileId } from '../../../common/ids.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import type { Device } from '../../../common/records/device.ts';
import type { Message } from '../../../common/records/message.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { linesShowing } from '../../media/clean-up/file-uses.ts';
import { FileQueue } from '../../media/library/file-queue.ts';
import { shownFileIds } from '../../media/library/shown-file-ids.ts';
import { maxUnasked, type OpenedBy } from '../../media/store/file-limits.ts';
import { type FilePiece, readChunk } from '../../media/store/file-pieces.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import type { Holder } from '../files/pieces/read-pieces.ts';
import type { CompanyGates } from './company-gates.ts';
import { lineHolder, mayBringFiles, type PcAcross } from './line-holder.ts';
import { type Seat, seatOf } from './seat.ts';
import { isSaidAmongOwn, isWithCompany } from './to-company.ts';

type Needs = Pick<Services, 'db' | 'numbers' | 'pcs' | 'files' | 'agents' | 'chats' | 'tasks' | 'people'>;

// Between a company's PCs and those of its members go lines, but no records of stored files. Each side asks the other for
// the files of the lines that both have.

const freshMs = 30 * dayMs;
const lookedAt = 200;
const linesLookedAt = 20;

/** The PCs across that border which may have the file: the company's, or those of the members who sent it. */
export function pcsAcross(services: Pick<Services, 'db' | 'pcs' | 'chats' | 'devices'>, id: string): PcAcross[] {
  const { db, pcs, devices } = services;
  const here = seatOfPc(services, pcs.self());
  const across = pcs.linked().flatMap((pc) => {
    const there = devices.isOnline(pc.id) ? seatOfPc(services, pc) : undefined;
    return here && there && !here.personId !== !there.personId ? [{ id: pc.id, personId: there.personId }] : [];
  });
  if (across.length === 0) return [];
  const senders: (string | undefined)[] = here?.personId
    ? [undefined]
    : linesShowing(db, id, linesLookedAt).flatMap(sendersOf(services));
  return across.filter(({ personId }) => senders.includes(personId));
}

/** The same as sources of the file. Unless the person here opens it, it is no longer than the lines say that show it. */
export function holdersAcross(
  services: Pick<Services, 'clock' | 'paths' | 'db' | 'pcs' | 'chats' | 'devices'>,
  id: string,
  by?: OpenedBy,
): Holder[] {
  const attached = linesShowing(services.db, id, linesLookedAt).flatMap(
    (line) => services.chats.message(line.id)?.attachments ?? [],
  );
  const announced = Math.max(0, ...attached.map(({ fileId, size }) => (fileId === id ? size : 0)));
  return pcsAcross(services, id).map((pc) => lineHolder(services, pc, id, { by, announced }));
}

/** Makes the record of a file that came without one, as the line calls it that shows it here. */
export async function storeUnknown(
  { db, chats, files, media }: Pick<Services, 'db' | 'files' | 'media' | 'chats'>,
  id: string,
  path: string,
): Promise<void> {
  const line = linesShowing(db, id, 1).flatMap((shown) => chats.message(shown.id) ?? [])[0];
  const { name = 'file', mime } = line?.attachments.find(({ fileId }) => fileId === id) ?? {};
  const file = await files.putPath(path, mime, name);
  await rm(path, { force: true });
  if (line) media.record(file, line.conversationId);
}

/** Gives such files to the other side, and fetches those of new lines before the PC that has them is switched off. */
export function shareLineFiles(
  services: Pick<
    Services,
    | 'clock'
    | 'log'
    | 'paths'
    | 'db'
    | 'bus'
    | 'numbers'
    | 'pcs'
    | 'sync'
    | 'files'
    | 'agents'
    | 'chats'
    | 'tasks'
    | 'devices'
    | 'people'
  >,
  gates: CompanyGates,
  timers: Timers = unrefTimers,
): () => void {
  const { bus, chats, clock, devices, files, log, sync } = services;
  /** Their PC has gone, or has brought enough for today. */
  const held = new Set<string>();
  const mayCome = (id: string) => pcsAcross(services, id).some((pc) => mayBringFiles(services, pc));
  const queue = new FileQueue(log, "a line's file not fetched", async (id) => {
    if (mayCome(id)) await files.local(id);
    if (!files.get(id) && !mayCome(id)) held.add(id);
  });
  const tryHeld = () => {
    for (const id of held) queue.enqueue(id);
    held.clear();
  };
  let timer: unknown;
  const tryHourly = () => {
    tryHeld();
    timer = timers.set(tryHourly, hourMs);
  };
  tryHourly();
  const want = (line: Message) => {
    if (line.createdAt < clock.now() - freshMs) return;
    const sizes = new Map(line.attachments.map(({ fileId, size }) => [fileId, size]));
    for (const id of shownFileIds(line)) {
      if (files.get(id) || (sizes.get(id) ?? 0) > maxUnasked || pcsAcross(services, id).length === 0) continue;
      queue.enqueue(id);
    }
  };
  const hear = (line: Message) => {
    if (cameFromElsewhere(line)) attempt(() => want(line));
  };
  devices.register('files.ofLine', (request, caller) => serveLineFile(services, gates, request, caller));
  const stops = [
    bus.on('message.created', hear),
    bus.on('message.updated', hear),
    // What a cut link or a stop kept from coming.
    sync.links.join({
      steady: () => {
        tryHeld();
        attempt(() => chats.messageStore.newest(lookedAt).forEach(want));
      },
    }),
    () => timers.clear(timer),
    () => queue.stop(),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

async function serveLineFile(
  services: Needs,
  gates: CompanyGates,
  request: unknown,
  caller: string,
): Promise<FilePiece> {
  const { id, offset: from } = asObject(request);
  const [fileId, offset] = [asText(id), asNumber(from)];
  if (!isFileId(fileId) || offset === undefined || offset < 0) throwBadRequest('Unknown file request.');
  const { pcs, files } = services;
  const [here, there] = [pcs.self(), pcs.store.get(caller)].map((pc) => seatOfPc(services, pc));
  const isOpen =
    here &&
    there &&
    (here.personId ? !there.personId && isSaidToCompany(services, gates, fileId) : maySee(services, there, fileId));
  // A member's PC gives only what lies on it, or the two would ask each other.
  const piece = isOpen
    ? await readChunk(here.personId ? files.path(fileId) : await files.local(fileId, 'colleague'), offset)
    : undefined;
  if (!piece) throw new OstrelError('not_found', 'That file is not here.');
  return piece;
}

function maySee({ db }: Pick<Services, 'db'>, { personId }: Seat, fileId: string): boolean {
  return personId !== undefined && colleagueMaySeeFile(db, personId, fileId);
}

/** On a member's PC: whether a line shows it in a chat that the company has too. */
function isSaidToCompany(services: Needs, { company }: CompanyGates, fileId: string): boolean {
  return linesShowing(services.db, fileId, linesLookedAt).some(({ id, conversationId }) => {
    const line = services.chats.message(id);
    const isThere =
      company.has({ k: 'conversations', id: conversationId }) || isWithCompany(services, company, conversationId);
    return (
      isThere && line !== undefined && shownFileIds(line).includes(fileId) && !isSaidAmongOwn(services, company, line)
    );
  });
}

function sendersOf({ chats }: Pick<Services, 'chats'>): (line: { id: string }) => string[] {
  return ({ id }) => {
    const { authorKind, authorId, meta } = chats.message(id) ?? {};
    if (authorKind === 'human') return authorId === humanId || !authorId ? [] : [authorId];
    return meta?.behind ?? [];
  };
}

function seatOfPc({ db }: Pick<Services, 'db'>, pc: Device | undefined): Seat | undefined {
  return pc?.n === undefined ? undefined : seatOf(db, pc.n);
}

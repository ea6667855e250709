import type { JsonObject } from '../../../common/json.ts';
import { changeable } from '../../../common/methods/task-fields.ts';
import type { SyncUnit, SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { pick } from './record-for-member.ts';

type Key = Pick<SyncUnitWire, 'k' | 'id'>;

interface Received extends Pick<SyncUnit, 'v' | 'at'> {
  /** What the member may change of a task, as the company had it. */
  cells?: JsonObject;
  /** The company has taken the task away, and has yet to hear how the member had ended it. */
  endsHere?: true;
}

const origins = 'sync.origin';
const versions = 'sync.received';

/** On a member's PC: which records are the company's, through which of its PCs they go, and what it said last. */
export class CompanyRecords {
  /** Chats and tasks that the company has taken up since they were last asked for. */
  readonly #taken = new Set<string>();

  constructor(private readonly services: Pick<Services, 'kv' | 'clock' | 'devices'>) {}

  /** Whether the company has just taken up the chat or task: it may lack what was said there before. */
  isNew(id: string): boolean {
    return this.#taken.delete(id);
  }

  has({ k, id }: Key): boolean {
    return this.services.kv.has(origins, `${k}/${id}`);
  }

  /** Their ids. */
  chats(): string[] {
    return this.services.kv.list(origins, 'conversations/').map(({ key }) => key.slice('conversations/'.length));
  }

  received({ k, id }: Key): Received | undefined {
    return this.services.kv.get<Received>(versions, `${k}/${id}`);
  }

  /**
   * `pcId`: the PC of the company. The one before it stays while it is there: what it has yet to get was kept from the
   * others.
   */
  noteOrigin({ k, id }: Key, pcId: string): void {
    const { kv, clock, devices } = this.services;
    if (['conversations', 'tasks'].includes(k) && !this.has({ k, id })) this.#taken.add(id);
    const known = kv.get<string>(origins, `${k}/${id}`);
    if (known === undefined || (known !== pcId && !devices.isOnline(known)))
      kv.set(origins, `${k}/${id}`, pcId, clock.now());
  }

  noteReceived({ k, id, v, at, s }: SyncUnitWire): void {
    const cells = k === 'tasks' && s ? { cells: pick(s, [...Object.keys(changeable), 'status']) } : {};
    this.services.kv.set(versions, `${k}/${id}`, { v, at, ...cells }, this.services.clock.now());
  }

  noteEnd({ k, id }: Key, received: Received): void {
    const { kv, clock } = this.services;
    kv.set(versions, `${k}/${id}`, { ...received, endsHere: true } satisfies Received, clock.now());
  }

  /** Between the PCs of one member: where the company's records came from. */
  withOrigin(unit: SyncUnitWire): SyncUnitWire {
    const pcId = this.services.kv.get<string>(origins, `${unit.k}/${unit.id}`);
    return pcId === undefined ? unit : { ...unit, o: pcId };
  }

  /** One PC of the company gets what belongs to the record, so that nobody there hears it twice; another while that is off. */
  goesThrough({ k, id }: Key, to: SyncPeer): boolean {
    const pcId = this.services.kv.get<string>(origins, `${k}/${id}`);
    return pcId === undefined || pcId === to.id || !this.services.devices.isOnline(pcId);
  }
}

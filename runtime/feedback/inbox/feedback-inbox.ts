import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isReportId, type ReportImageMime, reportLifeMs } from '../../../common/feedback/feedback-report.ts';
import { documentsBase } from '../../../common/feedback/receiver.ts';
import { openSealed, teamPublicKey } from '../../../common/feedback/sealed-report.ts';
import { systemId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { InboxFetch } from '../../../common/methods/feedback.ts';
import type { InboxReport, ReportMark } from '../../../common/records/inbox-report.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { weekMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { readReceiver } from '../receiver.ts';
import { FirestoreClient } from './firestore-client.ts';
import { InboxFolder, maxUnreadable } from './inbox-folder.ts';
import { type OpenedReport, readOpenedReport } from './read-opened-report.ts';
import { parseServiceAccount } from './service-account.ts';
import { receiverRecord, serviceAccountId, teamKeyId } from './team-secrets.ts';

const maxTaken = 200;
const maxListed = 500;

/**
 * On a PC of the maker's team: the reports that people sent, opened. A letter stays in the store after it was
 * fetched, for the team's other PCs.
 */
export class FeedbackInbox {
  readonly #folder: InboxFolder;
  readonly #fetches = new SharedWork<InboxFetch>();

  constructor(private readonly services: Services) {
    this.#folder = new InboxFolder(join(services.paths.data, 'feedback-inbox'));
  }

  /** Whether this PC has the team's key. */
  receiving(): boolean {
    return attempt(() => this.services.secrets.find(teamKeyId)) !== undefined;
  }

  /** Newest received first. What was marked a week ago is deleted on the way. */
  async list(): Promise<InboxReport[]> {
    const now = this.services.clock.now();
    const records = await this.#folder.records();
    const isDue = ({ handled }: InboxReport) => handled !== undefined && now - handled.at >= weekMs;
    this.#delete(records.filter(isDue).map(({ id }) => id));
    this.#folder.prune(now);
    return records.filter((record) => !isDue(record)).slice(0, maxListed);
  }

  async image(id: string, index: number): Promise<{ mime: ReportImageMime; dataBase64: string }> {
    return this.#folder.image(checkId(id), index);
  }

  async file(id: string, index: number): Promise<{ name: string; mime: string; dataBase64: string }> {
    return this.#folder.file(checkId(id), index);
  }

  async mark(id: string, as: ReportMark | null): Promise<InboxReport> {
    const record = await this.#folder.read(checkId(id));
    if (!record) throw new OstrelError('not_found', 'This report is not in the inbox.');
    const handled = as ? { as, at: this.services.clock.now() } : undefined;
    const marked: InboxReport = dropUndefined({ ...record, handled });
    this.#folder.write(marked);
    return marked;
  }

  remove(id: string): void {
    this.#delete([checkId(id)]);
  }

  /** Whoever asks while a fetch runs gets that one's outcome. */
  fetch(): Promise<InboxFetch> {
    return this.#fetches.run('', () => this.#fetch());
  }

  async #fetch(): Promise<InboxFetch> {
    const { clock, log } = this.services;
    const { store, teamKey } = await this.#open();
    const counts = { added: 0, unreadable: 0, expired: 0 };
    let [taken, more] = [0, false];
    let token: string | undefined;
    do {
      const page = await store.page(token);
      token = page.next;
      for (const { id, created } of page.letters) {
        const isOld = created !== undefined && clock.now() - created >= reportLifeMs;
        const isNew = isReportId(id) && !this.#folder.knows(id);
        if (!isReportId(id) && !isOld) counts.unreadable += 1;
        if (!isNew && !isOld) continue;
        if (taken === maxTaken) {
          more = true;
          break;
        }
        taken += 1;
        const outcome = isNew ? await this.#take(store, id, teamKey) : undefined;
        if (outcome) counts[outcome] += 1;
        if (isOld) await store.remove(id);
        if (isOld) counts.expired += 1;
      }
    } while (token && !more);
    const total = (await this.list()).length;
    log.info('feedback inbox fetched', { ...counts, more });
    return { added: counts.added, unreadable: counts.unreadable, more, total };
  }

  /**
   * A letter that cannot be opened here is kept aside while there is room. It never leaves the store for that: after
   * a change of the team's key, the team's other PCs may well open it.
   */
  async #take(store: FirestoreClient, id: string, teamKey: string): Promise<'added' | 'unreadable'> {
    const sealed = await store.sealed(id);
    if (!sealed) return 'unreadable';
    const report = await this.#openLetter(id, sealed, teamKey).catch(() => undefined);
    if (report) {
      this.#folder.store(report);
      return 'added';
    }
    if (this.#folder.unreadableCount() < maxUnreadable) this.#folder.keepUnreadable(id, sealed);
    else this.#folder.markGone(id);
    return 'unreadable';
  }

  async #openLetter(id: string, sealed: Buffer, teamKey: string): Promise<OpenedReport | undefined> {
    const opened = await openSealed(teamKey, new Uint8Array(sealed));
    return readOpenedReport(id, JSON.parse(new TextDecoder().decode(opened)), this.services.clock.now());
  }

  /** The letters go from the store in the background: it may be out of reach. */
  #delete(ids: readonly string[]): void {
    if (ids.length === 0) return;
    const { log } = this.services;
    for (const id of ids) {
      this.#folder.delete(id);
      guarded(log, 'feedback tombstone not written', () => this.#folder.markGone(id), { id });
    }
    void guardedAsync(log, 'feedback letter not deleted in the store', async () => {
      const { store } = await this.#open();
      for (const id of ids) await store.remove(id);
    });
  }

  async #open(): Promise<{ store: FirestoreClient; teamKey: string }> {
    const { secrets, kv, outside, clock } = this.services;
    if (!this.receiving()) throwMissing('This PC has no team key for feedback. Run ot feedback setup first.');
    const teamKey = await secrets.use(teamKeyId, systemId);
    // With a damaged key no letter would open, and all would be passed over for good.
    await teamPublicKey(teamKey);
    const keyFile = await secrets
      .use(serviceAccountId, systemId)
      .catch(() => throwMissing('The feedback service account is missing. Run ot feedback setup again.'));
    const account = parseServiceAccount(keyFile);
    const receiver = readReceiver(this.services);
    const recorded = asText(asObject(kv.get(...receiverRecord)).project);
    const project =
      recorded ||
      receiver?.project ||
      account.project ||
      throwMissing('The feedback project is unknown. Run ot feedback setup again.');
    const { documentStore, googleTokens } = outside.addresses;
    const endpoint = receiver?.endpoint;
    const documents = documentsBase({ project, endpoint }, documentStore);
    const tokenUrl = `${endpoint ?? googleTokens}/token`;
    return { store: new FirestoreClient({ account, documents, tokenUrl, clock }), teamKey };
  }
}

function checkId(id: string): string {
  return isReportId(id) ? id : throwBadRequest('Invalid report id.');
}

function throwMissing(message: string): never {
  throw new OstrelError('not_found', message);
}

import type { Agent } from '../../../common/records/agent.ts';
import type { RecordingLog } from '../../../common/records/secret.ts';
import { appendRecordingLog, inputRecordingText, parseInputRecording } from '../../security/secrets/input-recording.ts';
import type { Services } from '../../services.ts';
import type { StoredRecording } from './recording.ts';

interface User {
  agent: Pick<Agent, 'id' | 'name'>;
  /** The device's name. */
  device: string;
}

/** A recording out of the vault, which keeps what became of it. */
export class KeptRecording {
  #cipher: Uint8Array | null | undefined;

  private constructor(
    private readonly services: Pick<Services, 'secrets' | 'clock'>,
    private readonly id: string,
    private readonly user: User,
    public recording: StoredRecording,
  ) {
    this.#cipher = this.#row()?.cipher;
  }

  static async read(services: Pick<Services, 'secrets' | 'clock'>, id: string, user: User): Promise<KeptRecording> {
    const value = await services.secrets.use(id, user.agent.id, user.device, true);
    return new KeptRecording(services, id, user, parseInputRecording(value) as StoredRecording);
  }

  get label(): string {
    return this.#row()?.label ?? this.id;
  }

  note(action: RecordingLog['action'], result: string): void {
    const { agent, device } = this.user;
    const entry = { at: this.services.clock.now(), agent: agent.name || agent.id, device, action, result };
    this.recording = appendRecordingLog(this.recording, entry) as StoredRecording;
  }

  async save(status = this.recording.status): Promise<void> {
    this.recording.status = status;
    const { secrets } = this.services;
    // The person may have recorded it anew or deleted it meanwhile.
    if (!this.#cipher || !secrets.store.holdsCipher(this.id, this.#cipher)) return;
    const value = inputRecordingText(this.recording);
    await secrets.save({ id: this.id, label: this.label, kind: 'input-sequence', value });
    this.#cipher = this.#row()?.cipher;
  }

  #row() {
    return this.services.secrets.find(this.id)?.row;
  }
}

import type { LocalSpeechModel } from '../../../common/models/local-speech-models.ts';
import type { Hearing, LocalSpeechModels, SpokenAudio } from '../../../common/records/hearing.ts';

export interface LocalHearing {
  fileId: string;
  mime: string;
  name: string;
  language?: string;
  dictation?: boolean;
}

export interface SpeakRequest {
  text: string;
  /** The speaker's number. */
  voice?: string;
  language?: string;
  signal?: AbortSignal;
}

export interface PullOptions {
  /** The system started the download, not the person. */
  auto?: boolean;
  /** Whether the model then becomes the chosen one; by default it does. */
  choose?: boolean;
}

/** What speech to text needs of this PC's own speech models. They are not built yet. */
export interface LocalSpeech {
  installed(model: Pick<LocalSpeechModel, 'id'>): boolean;
  /** The chosen speech-to-text model, when it is downloaded. */
  sttModel(): LocalSpeechModel | undefined;
  models(): Promise<LocalSpeechModels>;
  pull(modelId: string, options?: PullOptions): Promise<{ ok: true }>;
  warmHearing(): Promise<void>;
  hear(request: LocalHearing): Promise<Pick<Hearing, 'text' | 'segments' | 'words' | 'partial'>>;
  speak(request: SpeakRequest): Promise<SpokenAudio>;
}

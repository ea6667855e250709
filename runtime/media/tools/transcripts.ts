import { textPortion } from '../../../common/portion.ts';
import type { MediaEntry } from '../../../common/records/media-entry.ts';
import type { Services } from '../../services.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { hostDecodesAudio } from '../audio/audio-kind.ts';
import type { HearingCheck } from '../audio/hearing-check.ts';
import { hearingCheck } from '../audio/hearing-check.ts';
import { uploadExtension } from '../hearing/http/upload-format.ts';
import { transcriptText } from '../hearing/stored-transcript.ts';
import { failureText, within } from './tool-basics.ts';

/** The words of a recording, or why there are none. */
export type Transcript = { text: string } | { note: string };

/** Leniently, a format that only a transcription service reads counts too. */
export function hearableHere(services: Services, file: MediaEntry, { lenient = false } = {}): HearingCheck {
  const check = hearingCheck(file, hostDecodesAudio(services) || (lenient && !!uploadExtension(file.mime, file.name)));
  return lenient && check.ok ? { ...check, note: undefined } : check;
}

/** Starts the transcription, unless a transcript is saved. Never fails. */
export async function transcriptForTool({ services, agent }: ToolContext, file: MediaEntry): Promise<Transcript> {
  const saved = transcriptText(services.db, file.fileId);
  if (saved) return { text: saved };
  if (services.stt.state() !== 'ready') return { note: 'No transcript is saved, and speech to text is not set up.' };
  const check = hearableHere(services, file, { lenient: true });
  if (!check.ok) return { note: `No transcript: ${check.reason}` };
  return services.stt.hearFile(file.fileId, { purpose: 'file', agentId: agent.id }).then(
    ({ text }) => ({ text }),
    (error) => ({ note: `No transcript: ${failureText(error, 'the transcription failed.')}` }),
  );
}

export function awaitTranscript(context: ToolContext, job: Promise<Transcript>, ms: number): Promise<Transcript> {
  const note = 'The transcript is still being made; media.transcribe returns it once it is ready.';
  return within(context, ms, job, { note });
}

/** The transcript's part of a tool's answer. */
export function transcriptFields({ services }: ToolContext, transcript: Transcript, maxChars: number, remark?: string) {
  if ('note' in transcript) return { transcriptNote: transcript.note };
  const text = maskText(services, transcript.text);
  return {
    transcript: textPortion(
      text,
      maxChars,
      (left, next) => `${left} characters are left: media.transcribe with offset ${next} goes on`,
    ),
    transcriptNote: remark,
  };
}

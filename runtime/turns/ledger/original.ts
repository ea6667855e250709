import { attempt } from '../../../common/attempt.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import type { Services } from '../../services.ts';
import type { Entry } from './read-entry.ts';

export interface Original {
  text: string;
  /** It is gone, and the text is empty. */
  pruned: boolean;
  /** Why it is not given out. */
  withheld?: string;
  /** A tool's arguments, as JSON. */
  args?: string;
}

const withheldTexts: Record<string, string> = {
  blocked: 'This item is blocked, so its original is withheld.',
  unverified: 'This item came from another PC and is not verified here, so its original is withheld.',
};

export function originalOf(
  { files, secrets }: Pick<Services, 'secrets' | 'files'>,
  { text, call, outputBlob, markReason }: Entry,
): Original {
  if (markReason === 'blocked' || markReason === 'unverified')
    return { text: '', pruned: false, withheld: withheldTexts[markReason] };
  if (!call) return { text: secrets.redact(text), pruned: text === '' };
  const whole = outputBlob && attempt(() => readFileSync(files.path(outputBlob), 'utf8'));
  return { text: secrets.redact(whole || call.output), pruned: false, args: secrets.redact(JSON.stringify(call.args)) };
}

export function withArguments({ args, text }: Original): string {
  return args ? `${args}\n${text}` : text;
}

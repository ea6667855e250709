import type { JsonObject } from '../../../common/json.ts';
import { endsPortion, type MaskedText } from '../../../common/portion.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { redactUrls } from '../../../common/redaction/redact-urls.ts';
import { wholeChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { errorResult, type ToolCallResult } from '../tool-result.ts';
import { wholeInFile } from './long-output.ts';

const maxTextChars = 101_000;
const keptAtEachEnd = 50_000;

/** Stored values become their handles, so that no tool sees, sends or keeps one by accident. */
export function maskArguments({ secrets }: Services, { vaultArgs }: ToolDefinition, args: JsonObject): JsonObject {
  const masked = maskStrings(args, (text) => secrets.redact(text));
  for (const name of vaultArgs ?? []) if (name in args) masked[name] = args[name];
  return masked;
}

/** A tool that cuts a text itself masks it first. */
export function maskText({ secrets }: { secrets: Pick<Services['secrets'], 'redact'> }, text: string): MaskedText {
  return redactUrls(maskSecretPatterns(secrets.redact(text))) as MaskedText;
}

/** A result as a model may read it. It is masked before it is cut, so that the cut cannot leave half a secret. */
export function maskResult(context: ToolContext, output: ToolCallResult): ToolCallResult {
  const { services } = context;
  const result = { ...output };
  // A coding agent puts the result into its own session, where half a surrogate pair would fail every later request.
  const mask = (text: string) => wholeChars(maskText(services, text));
  try {
    result.content = result.content.map((part) =>
      part.type === 'text' ? { ...part, text: truncated(mask(part.text), context) } : part,
    );
    if (result.structured !== undefined) result.structured = maskStrings(result.structured, mask);
    return result;
  } catch {
    return { ...errorResult('[tool output withheld: redaction unavailable]'), effect: result.effect };
  }
}

function truncated(text: string, context: ToolContext): string {
  if (text.length <= maxTextChars) return text;
  const rest = (left: number) => `${left} of ${text.length} characters left out here: ${wholeInFile(context, text)}`;
  return endsPortion(text, [keptAtEachEnd, keptAtEachEnd], rest);
}

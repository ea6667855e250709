import type { OstrelError } from '../../../../common/errors.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import type { EngineEvent } from '../../../engines/contract/engine-event.ts';
import type { EngineRequest, ToolSpec } from '../../../engines/contract/engine-request.ts';
import { errorResult, textResult } from '../../../tools/tool-result.ts';

const maxReasonLength = 300;
const scriptSteps = ['exec', 'wait'];

const system =
  'I create exactly one image with my image generation tool and then reply with one short sentence. Image generation is my one tool here: a command, a file read or write or any other tool but image.unable stops the turn; image.unable says why when I cannot make the image.';

const unableTool: ToolSpec = {
  name: 'image.unable',
  description: 'Says in one sentence why I cannot make the image.',
  inputSchema: {
    type: 'object',
    properties: { reason: { type: 'string', maxLength: maxReasonLength } },
    required: ['reason'],
    additionalProperties: false,
  },
};

/** The fence around a coding agent's turn that may make one image and do nothing else. */
export class ImageTurn {
  readonly cut = new AbortController();
  /** It started something else before an image was finished. */
  strayed = false;
  /** The plan ran into paid use that is off. */
  refusal?: OstrelError;
  unableReason?: string;
  sessionRef?: string;
  readonly #imageCalls = new Set<string>();
  #finished = false;

  constructor(private readonly refusalAt: (limits: UsageLimits) => OstrelError | undefined) {}

  request(prompt: string, size?: string): Pick<EngineRequest, 'system' | 'input' | 'tools' | 'callTool' | 'onEvent'> {
    const text = `I make exactly one image with my image generation tool and write no files.${imageFormatText(size)} Prompt: ${prompt}`;
    return {
      system: { stable: system, volatile: '' },
      input: [{ type: 'text', text }],
      tools: [unableTool],
      callTool: async (name, { reason }) => {
        if (name !== unableTool.name) return errorResult('No other tools in this call.');
        this.unableReason =
          typeof reason === 'string' ? firstChars(oneLine(reason), maxReasonLength) : 'no reason given';
        return textResult('Noted. I end my turn now.');
      },
      onEvent: (event) => this.#watch(event),
    };
  }

  #watch(event: EngineEvent): void {
    if (event.type === 'session') this.sessionRef = event.ref;
    if (event.type === 'limits') this.refusal ??= this.refusalAt(event.limits);
    if (event.type === 'tool_end' && event.ok && this.#imageCalls.has(event.callId)) this.#finished = true;
    if (event.type === 'tool_start' && event.own && !scriptSteps.includes(event.name)) {
      if (event.name === 'image_generation') this.#imageCalls.add(event.callId);
      else {
        this.strayed ||= !this.#finished;
        this.cut.abort();
      }
    }
    if (this.refusal) this.cut.abort(this.refusal);
  }
}

function imageFormatText(size = ''): string {
  const [width = 0, height = 0] = /^(\d+)x(\d+)$/.exec(size)?.slice(1).map(Number) ?? [];
  if (!width || !height) return '';
  return ` Format: ${width > height ? 'landscape' : width < height ? 'portrait' : 'square'}, ${width}x${height} pixels.`;
}

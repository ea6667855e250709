import { asObject, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../../../common/json.ts';
import { isUuid } from '../is-uuid.ts';

const plainSteps = ['user_input', 'agent_response', 'checkpoint'];
const quotaWords = /\b429\b|quota|rate.?limit|resource.?exhausted/i;

/** Follows the CLI's lines of JSON while they arrive. */
export class AgyStreamReader {
  conversationId?: string;
  result?: JsonObject;
  readonly used: string[] = [];
  strayed = false;
  toolError = false;
  toolQuota = false;
  #readTo = 0;

  constructor(private readonly allows: (name: string, parameters: JsonObject) => boolean) {}

  /** `output` is all that was printed so far. Its last line counts once it has ended. */
  read(output: string): void {
    const end = output.lastIndexOf('\n') + 1;
    for (const line of output.slice(this.#readTo, end).split('\n')) this.#take(asObject(tryParseJson(line)));
    this.#readTo = end;
  }

  #take(line: JsonObject): void {
    this.conversationId ??= [line.conversation_id, asObject(line.result).conversation_id].find(isUuid);
    if (line.event === 'result') this.result = asObject(line.result);
    if (line.event === 'step_update') this.#step(isPlainObject(line.step_update) ? line.step_update : line);
  }

  #step(step: JsonObject): void {
    const type = asText(step.step_type);
    if (plainSteps.includes(type) && !step.tool_name && !step.tool_info && !step.subagent_info) return;
    const name = asText(step.tool_name) || type;
    const { parameters, error } = asObject(step.tool_info);
    if (!this.allows(name, asObject(parameters))) {
      this.strayed = true;
      return;
    }
    if (error) {
      this.toolError = true;
      this.toolQuota ||= quotaWords.test(JSON.stringify(error));
    }
    if (step.state === 'DONE') this.used.push(name);
  }
}

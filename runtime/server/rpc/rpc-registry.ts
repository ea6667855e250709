import { dropUndefined } from '../../../common/columns.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { JsonObject } from '../../../common/json.ts';
import { type CallerScope, callingAgentId, callingRunId, isAgentOrScript, isScript } from '../../../common/rpc.ts';
import { checkPersonsPress, mayBeAgentsPress } from '../../computer/persons-press.ts';
import { agentCallCheck } from '../../security/agent-call-check.ts';
import { maskAgentWords } from '../../security/mask-agent-words.ts';
import { checkScriptCall, posting } from '../../security/script-call-check.ts';
import { checkLastingCall } from '../../security/start-address.ts';
import { withNamedMembers } from '../../tools/resolve-members.ts';
import { CallReader } from '../../turns/reader/call-reader.ts';
import { checkParamsSchema } from './check-params-schema.ts';
import type { RpcContext } from './rpc-context.ts';
import type { RpcRule, ScopeRule } from './rpc-rule.ts';

/** A main handler: its parameters are an object that has passed the method's schema. */
type RpcHandler = (params: JsonObject, context: RpcContext) => unknown;

/** A variant gets the parameters as sent: it checks its caller and every key itself. */
export type RpcVariant = (params: unknown, context: RpcContext) => unknown;

interface RpcEntry {
  handler: RpcVariant;
  rule: ScopeRule;
  params?: JsonSchema;
}

/** Every method under its name. A variant may be added before or after its main handler. */
export class RpcRegistry {
  readonly #entries = new Map<string, RpcEntry>();
  readonly #externals = new Map<string, RpcVariant>();
  readonly #colleagues = new Map<string, RpcVariant>();
  readonly #rules = new Map<string, RpcRule>();
  readonly #merged = new Map<string, RpcEntry>();

  add(name: string, rule: RpcRule, handler: RpcHandler): void {
    const { params, secure, external, colleague } = rule;
    if (this.#entries.has(name)) throw new Error(`RPC method registered twice: ${name}`);
    if ((colleague && this.#colleagues.has(name)) || (external && this.#externals.has(name))) {
      throw new Error(`RPC method with a second handler for the same callers: ${name}`);
    }
    const guarded = withCallCheck(name, rule, handler);
    this.#rules.set(name, rule);
    this.#entries.set(name, {
      handler: (sent, context) => guarded(checkParamsSchema(params, sent), context),
      rule: dropUndefined({ secure, external, colleague }),
      params,
    });
    this.#merged.delete(name);
  }

  addExternal(name: string, handler: RpcVariant): void {
    if (this.#externals.has(name) || this.#entries.get(name)?.rule.external) {
      throw new Error(`External RPC variant registered twice: ${name}`);
    }
    this.#externals.set(name, handler);
    this.#merged.delete(name);
  }

  addColleague(name: string, handler: RpcVariant): void {
    if (this.#colleagues.has(name) || this.#entries.get(name)?.rule.colleague) {
      throw new Error(`Person RPC variant registered twice: ${name}`);
    }
    this.#colleagues.set(name, handler);
    this.#merged.delete(name);
  }

  /** One entry that picks among the method's handlers by the caller's scope. */
  get(name: string): RpcEntry | undefined {
    const entry = this.#merged.get(name) ?? this.#merge(name);
    if (entry) this.#merged.set(name, entry);
    return entry;
  }

  /** As declared; nothing for a method that only colleagues have. */
  ruleOf(name: string): RpcRule | undefined {
    return this.#rules.get(name);
  }

  methods(): string[] {
    return [...new Set([...this.#entries.keys(), ...this.#colleagues.keys()])].sort();
  }

  #merge(name: string): RpcEntry | undefined {
    const main = this.#entries.get(name);
    const external = this.#externals.get(name);
    const colleague = this.#colleagues.get(name);
    const base = main && external ? withVariant(main, 'external', external, { external: true }) : main;
    return colleague ? withVariant(base ?? withoutOwner(name), 'person', colleague, { colleague: 'member' }) : base;
  }
}

function withCallCheck(name: string, rule: RpcRule, handler: RpcHandler): RpcHandler {
  const checked = withCallerCheck(name, rule, handler);
  return (sent, context) => {
    const { scope, services } = context;
    if (!isAgentOrScript(scope)) return checked(sent, context);
    const params = withNamedMembers({ services, runId: callingRunId(scope) }, rule.named ?? [], sent);
    const reader = new CallReader(services, { agentId: callingAgentId(scope), runId: callingRunId(scope) });
    // They may write where they don't read.
    if (!posting.includes(name)) reader.check(params);
    return Promise.resolve(checked(params, context)).then((answer) => reader.told(answer));
  };
}

function withCallerCheck(name: string, rule: RpcRule, handler: RpcHandler): RpcHandler {
  return (params, context) => {
    if (isScript(context.scope)) checkScriptCall(name, rule, params, context);
    const { scope, services } = context;
    if (!callingAgentId(scope)) {
      checkLastingCall(name, rule, params, context);
      const isDoubtful = mayBeAgentsPress(services, { method: name, params, declared: rule.agent, scope });
      return isDoubtful ? checkPersonsPress(services).then(() => handler(params, context)) : handler(params, context);
    }
    return agentCallCheck(name, rule.agent, params, context).then(() =>
      handler(maskAgentWords(name, params, context), context),
    );
  };
}

function withVariant(base: RpcEntry, kind: CallerScope['kind'], variant: RpcVariant, admits: ScopeRule): RpcEntry {
  return {
    ...base,
    rule: { ...base.rule, ...admits },
    handler: (params, context) => (context.scope.kind === kind ? variant : base.handler)(params, context),
  };
}

function withoutOwner(name: string): RpcEntry {
  return {
    rule: { colleagueOnly: true },
    handler: () => {
      throw new Error(`No owner handler for ${name}`);
    },
  };
}

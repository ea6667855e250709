import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { PersonRole } from '../../../common/records/person.ts';
import type { CallerScope, ColleagueScope, DeviceScope } from '../../../common/rpc.ts';
import type { CallRule } from '../../security/agent-need.ts';

/** Who may call a method, and with what. The owner and the owner's devices need no mention. */
export interface RpcRule extends CallRule {
  /** The devices of the owner and of colleagues must be on a secure connection. */
  secure?: boolean;
  /** Outside agents may call it. */
  external?: boolean;
  /** Colleagues may call it: every member, or only a CEO. */
  colleague?: PersonRole;
  params: JsonSchema;
  /** The parameters for which a name may be said, and whose (`is.agentId`, `is.memberId`). */
  named?: readonly (readonly [param: string, whose: 'an agent' | 'anybody'])[];
  /** Its answer may go compressed to other devices. */
  isLongList?: true;
}

/** The part of a rule that is decided from the scope alone. */
export interface ScopeRule extends Pick<RpcRule, 'secure' | 'external' | 'colleague'> {
  /** The method has a variant for colleagues and no main handler. */
  colleagueOnly?: boolean;
}

/** Nothing when the scope may call; "insecure" when only the connection is wrong. */
export function ruleRefusal(rule: ScopeRule, scope: CallerScope): 'insecure' | 'scope' | undefined {
  switch (scope.kind) {
    case 'owner':
      return undefined;
    case 'device':
      return rule.colleagueOnly ? 'scope' : connectionRefusal(rule, scope);
    case 'person': {
      const isAdmitted = rule.colleague === 'member' || (rule.colleague === 'ceo' && scope.role === 'ceo');
      return isAdmitted ? connectionRefusal(rule, scope) : 'scope';
    }
    case 'external':
      return rule.external ? undefined : 'scope';
    default:
      return 'scope';
  }
}

function connectionRefusal({ secure: needsSecure }: ScopeRule, { secure }: DeviceScope | ColleagueScope) {
  return needsSecure && !secure ? 'insecure' : undefined;
}

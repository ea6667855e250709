import type { Account, AccountTestResult } from '../../common/records/account.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

export interface DecisionRequest {
  purpose: string;
  type: 'choice';
  question: string;
  instructions?: string;
  options: string[];
  context: string;
  contextChars?: number;
  /** Ids of stored files. */
  files?: string[];
  timeoutMs: number;
  /** Asks for the reason and a second choice. */
  explain?: boolean;
}

export interface Decision {
  /** One of the options, as given. */
  choice?: string;
  /** No option fits. */
  none?: boolean;
  reason?: string;
  second?: { choice: string; reason?: string };
  /** The backend that answered; else "timeout", "stopped" or "none". */
  by: string;
}

/** What the runtime needs of a small model's decisions so far. The service itself is not built yet. */
export interface DecisionService {
  available(): boolean;
  /** Never throws for a failure of the model. */
  decide(request: DecisionRequest): Promise<Decision>;
}

/** The account test of a decision connection: one yes-or-no question. */
export async function testDecisionConnection(_services: Services, _account: Account): Promise<AccountTestResult> {
  return refuseNotBuilt('testDecisionConnection');
}

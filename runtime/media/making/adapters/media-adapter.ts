import type { Account } from '../../../../common/records/account.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import type { GeneratedMedia, GenerationRequest } from '../generation-request.ts';
import type { ProviderCallContext } from '../http/provider-request.ts';

export interface AdapterTarget {
  account: Account;
  /** The provider's name for it. */
  model: string;
  apiKey(): Promise<string | undefined>;
}

/** Turns one request into one file at one provider. It keeps nothing between calls. */
export interface MediaAdapter {
  provider: 'elevenlabs' | 'fal' | 'google' | 'openai';
  kinds(model: string): GenerationKind[];
  /** Nothing where the adapter knows no price. */
  estimateUsd(kind: GenerationKind, request: GenerationRequest, model: string): number | undefined;
  generate(
    kind: GenerationKind,
    request: GenerationRequest,
    target: AdapterTarget,
    call: ProviderCallContext,
  ): Promise<GeneratedMedia>;
}

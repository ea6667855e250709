import type { Route } from '../../../common/records/route.ts';
import type { RouteRequest } from './route-request.ts';

/** Picks the model, the account and the effort of a turn or a helper call. */
export interface ModelRouter {
  /** Fails as `unavailable` when nothing can run, with `retryAfterMs` where the end of that is known. */
  route(request: RouteRequest): Promise<Route>;
}

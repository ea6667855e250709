import { OstrelError } from '../common/errors.ts';

const standIns = new WeakSet<object>();

/** Refuses by name. Whatever is not built yet ends here, never in an empty success. */
export function refuseNotBuilt(what: string): never {
  throw new OstrelError('unavailable', `Not built yet: ${what}.`, { details: { notBuilt: what } });
}

/** Holds the place of a service that comes later: each of its operations refuses by name. */
export function notBuilt<Service extends object>(name: string): Service {
  const standIn = new Proxy({} as Service, {
    // `then` stays absent, or awaiting the stand-in would call it.
    get: (_, member) =>
      typeof member === 'symbol' || member === 'then' ? undefined : () => refuseNotBuilt(`${name}.${member}`),
  });
  standIns.add(standIn);
  return standIn;
}

/** For callers that are right without the service: no calls means none to end. */
export function ifBuilt<Service extends object>(service: Service): Service | undefined {
  return standIns.has(service) ? undefined : service;
}

export const worker = self as unknown as ServiceWorkerGlobalScope;

export async function windows(): Promise<readonly WindowClient[]> {
  return worker.clients.matchAll({ type: 'window', includeUncontrolled: true });
}

import type { Finding } from './evidence-targets.ts';

const timeoutMs = 8000;
const headers = { 'user-agent': 'Mozilla/5.0 (Tamsel evidence check)', accept: '*/*' };
/** These answer "not found" for a page that is only private. */
const codeHosts =
  /(^|\.)(github\.com|githubusercontent\.com|gitlab\.com|bitbucket\.org|dev\.azure\.com|visualstudio\.com)$/;

export async function checkEvidenceLink(get: typeof fetch, url: string, caller?: AbortSignal): Promise<Finding> {
  const deadline = AbortSignal.timeout(timeoutMs);
  try {
    const signal = caller ? AbortSignal.any([caller, deadline]) : deadline;
    const response = await get(url, { headers, redirect: 'follow', signal });
    response.body?.cancel().catch(() => {});
    return judge(response.status, new URL(response.url || url).hostname);
  } catch {
    return { says: `link not checked (${deadline.aborted || caller?.aborted ? 'timed out' : 'network error'})` };
  }
}

function judge(status: number, host: string): Finding {
  if (status >= 500) return { says: `link not checked (server error HTTP ${status})` };
  if (status !== 404 && status !== 410) return { ok: true, says: `link answers (HTTP ${status})` };
  return codeHosts.test(host)
    ? { says: `link not checked (HTTP ${status} – this host answers so for private pages too)` }
    : { ok: false, says: `link does not exist (HTTP ${status})` };
}

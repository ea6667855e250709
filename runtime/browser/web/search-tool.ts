import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { brief, cutText } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { htmlText } from './html-text.ts';
import { searchKeySource } from './keyed-sources.ts';
import { resultPageSources } from './result-pages.ts';
import { maxSnippetChars, type SearchHit, type SearchSource, sourceError } from './search-source.ts';

const totalMs = 15 * secondMs;
const defaultCount = 6;

export const searchTool = defineTool({
  name: 'web.search',
  description: 'Searches the web and gives pages with title, link and snippet. web.fetch reads one.',
  direct: ['without-own-tools'],
  fields: { query: is.text(400), count: is.integer(1, 10).maybe().about(`Default ${defaultCount}.`) },
  category: 'read',
  does: 'reads',
  shows: 'outside',
  needs: { gate: 'web', web: 'search' },
  describe({ query }) {
    if (!query.trim()) throwBadRequest('query is empty.');
    return reversibleEffect(`Search the web for "${brief(query, 200)}"`);
  },
  async run({ query, count = defaultCount }, context) {
    const signal = AbortSignal.any([context.signal, AbortSignal.timeout(totalMs)]);
    const keyed = searchKeySource(context);
    const problems: string[] = [];
    let answeredEmpty: SearchSource | undefined;
    for (const source of [...(keyed ? [keyed] : []), ...resultPageSources(context.services.outside.addresses)]) {
      try {
        const hits = (await source.search(query, count, signal)).filter(({ url }) => /^https?:\/\/\S+$/i.test(url));
        if (hits.length > 0 || source.keyed) return searchResultText(query, source, hits.slice(0, count), problems);
        answeredEmpty = source;
      } catch (error) {
        context.signal.throwIfAborted();
        problems.push(`${source.name}: ${sourceError(error, signal)}`);
      }
    }
    if (answeredEmpty) return searchResultText(query, answeredEmpty, [], problems);
    const next = 'I open a search engine with browser.open, or read a page whose address I know with web.fetch.';
    return errorResult(`The web search failed (${problems.join('; ')}), so there may be results. ${next}`);
  },
});

function searchResultText(query: string, { name }: SearchSource, hits: SearchHit[], problems: string[]): string {
  const head = `[${[`untrusted web search results for "${brief(query, 200)}" via ${name}`, ...problems].join('; ')}]`;
  if (hits.length === 0)
    return `${head}\nNo results. Try other words, another language, or a narrower or broader query.`;
  const entries = hits.map(({ title, url, snippet }, index) =>
    [`${index + 1}. ${cutText(htmlText(title), 200)}`, url, cutText(htmlText(snippet), maxSnippetChars)]
      .filter(Boolean)
      .join('\n   '),
  );
  return [head, ...entries].join('\n');
}

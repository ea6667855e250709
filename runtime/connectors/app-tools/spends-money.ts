import type { McpTool } from '../mcp/app-connection.ts';

const acts = 'create|make|send|capture|confirm|execute|submit|place|issue|process|authori[sz]e|complete|start|transfer';
const spent =
  'money|funds|payments?|payouts?|orders?|charges?|refunds?|transfers?|trades?|purchases?|donations?|subscriptions?|bids?|tips?';
const spending = new RegExp(
  `^(?:pay|buy|purchase|donate|withdraw|checkout|check out|top up|tip|bid|subscribe)(?= |$)|(?:^| )(?:${acts})(?: \\S+){0,2} (?:${spent})(?= |$)`,
);

/** Whether the tool's own name or title says that it spends money. */
export function spendsMoney({ name, title = '', annotations }: McpTool): boolean {
  return [name, title, annotations?.title ?? ''].some((text) => spending.test(wordsOf(text)));
}

/** "placeOrder" and "place_order" alike. */
function wordsOf(text: string): string {
  return text
    .replace(/(\p{Ll})(?=\p{Lu})/gu, '$1 ')
    .toLowerCase()
    .replace(/[^\p{L}]+/gu, ' ')
    .trim();
}

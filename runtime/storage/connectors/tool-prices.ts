import { isPlainObject } from '../../../common/json.ts';

/** US dollars for each call, by the app's own tool name. A tool whose price cannot be read does not run. */
export type ToolPrices = ReadonlyMap<string, number | 'unreadable'>;

const greatestPrice = 1_000_000_000;

export function parseToolPrices(tools: unknown): { prices?: ToolPrices | 'unreadable'; problems: string[] } {
  if (tools === undefined || (Array.isArray(tools) && tools.every((tool) => typeof tool === 'string'))) {
    return { problems: [] };
  }
  if (!isPlainObject(tools)) {
    const problem =
      '"tools" must be an object like {"<tool name>": {"cost": {"usdPerCall": <number above 0>}}}; none of its tools runs until it is.';
    return { prices: 'unreadable', problems: [problem] };
  }
  const prices = new Map(
    Object.entries(tools)
      .filter(([, facts]) => !isUnpriced(facts))
      .map(([tool, facts]): [string, number | 'unreadable'] => [tool, priceOf(facts) ?? 'unreadable']),
  );
  const problems = [...prices].flatMap(([tool, price]) =>
    price === 'unreadable'
      ? `tools.${JSON.stringify(tool)}.cost must be {"usdPerCall": <number above 0>}; the tool does not run until it is.`
      : [],
  );
  return { prices: prices.size > 0 ? prices : undefined, problems };
}

/** In the shortest form that reads back to the same number. */
export function priceText(usd: number): string {
  return `${usd} USD per call`;
}

function isUnpriced(facts: unknown): boolean {
  if (typeof facts === 'boolean') return true;
  return isPlainObject(facts) && !Object.keys(facts).some((key) => /cost|price|usd/i.test(key));
}

function priceOf(facts: unknown): number | undefined {
  const cost = isPlainObject(facts) ? facts.cost : undefined;
  if (!isPlainObject(cost) || Object.keys(cost).length !== 1) return undefined;
  const { usdPerCall: usd } = cost;
  return typeof usd === 'number' && usd > 0 && usd <= greatestPrice ? usd : undefined;
}

/**
 * The program that runs the app from its source writes `__name` calls into functions. Those that travel into web pages
 * would fail there, so they bring it along.
 */
const plain = Function.prototype.toString;
Function.prototype.toString = function () {
  const source = plain.call(this);
  return source.includes('__name(') ? `(() => { const __name = (named) => named; return (${source}) })()` : source;
};

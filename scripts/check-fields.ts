/**
 * Fails on a field of a method or of an agents' tool that nothing reads, also on one of the objects in a field: whoever sends
 * it hears that all went well, and nothing happens. The parameters are followed into whatever function they are given to.
 * Where they go on without one, into a record or a call outside, what the type of that place names counts as read, and all of
 * them where it names nothing.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type ArrowFunction,
  type BindingName,
  type CallExpression,
  type Expression,
  type FunctionDeclaration,
  type FunctionExpression,
  isArrowFunction,
  isAsExpression,
  isAwaitExpression,
  isBinaryExpression,
  isBindingElement,
  isCallExpression,
  isConditionalExpression,
  isElementAccessExpression,
  isExpressionStatement,
  isForOfStatement,
  isFunctionDeclaration,
  isFunctionExpression,
  isIdentifier,
  isIfStatement,
  isMethodDeclaration,
  isNonNullExpression,
  isObjectBindingPattern,
  isObjectLiteralExpression,
  isParameterDeclaration,
  isParenthesizedExpression,
  isPrefixUnaryExpression,
  isPropertyAccessExpression,
  isPropertyAssignment,
  isReturnStatement,
  isSatisfiesExpression,
  isShorthandPropertyAssignment,
  isSpreadAssignment,
  isStringLiteral,
  isTypeOfExpression,
  isTypePredicateNode,
  isVariableDeclaration,
  isVariableDeclarationList,
  type MethodDeclaration,
  type Node,
  type PropertyAccessExpression,
  SyntaxKind,
} from 'typescript/ast';
import {
  API,
  isStringLiteralType,
  isUnionType,
  type Symbol as Named,
  SignatureKind,
  SymbolFlags,
  type Type,
  TypeFlags,
} from 'typescript/sync';
import { projectDir } from './folders.ts';
import { projectFiles } from './project-files.ts';

type Taker = ArrowFunction | FunctionDeclaration | FunctionExpression | MethodDeclaration;

/** What becomes of an object of fields, or of a list of some. */
interface Use {
  read: Set<string>;
  /** The objects in this field are what is looked for; their use is `inner`. */
  within?: string;
  inner?: Use;
  /** It goes where nothing tells what is read. */
  isWhole?: true;
  /** It refuses a field that it doesn't list. */
  isListed?: true;
  /** The function gives it back, so its caller goes on with it. */
  isReturned?: true;
  /** The function gives it to another that it was given. */
  isHandedOn?: true;
}

/** The functions that heed what is sent, and which argument has it. What serves a colleague must heed it, too, or refuse it. */
const methodTakers: Record<string, number>[] = [{ run: 0, lasts: 0 }, { forColleague: 0 }, { forExternal: 0 }];
const toolTakers = { run: 0, lookUp: 0, refusedNow: 1 };
const toolMakers = new Map<string, Record<string, number>>([
  ['defineTool', toolTakers],
  ['screenTool', toolTakers],
  ['generationTool', { request: 0, stored: 0 }],
]);

/** What heeds no field. The first three ask the same method of another PC. */
const readsNothing = new Set([
  'askOtherPc',
  'callPc',
  'devices.call',
  'Object.keys',
  'Array.isArray',
  'JSON.stringify',
]);
const comparisons = new Set([SyntaxKind.EqualsEqualsEqualsToken, SyntaxKind.ExclamationEqualsEqualsToken]);
/** Of a list of objects. */
const sameItems = new Set(['filter', 'find', 'findLast', 'slice', 'toSorted', 'toReversed', 'at', 'entries']);
const withItems = new Set([...sameItems, 'map', 'flatMap', 'forEach', 'some', 'every', 'findIndex']);
const copies = new Set(['sentOf', 'withSent', 'readFields', 'dropUndefined']);

const files = projectFiles('runtime')
  .filter((file) => /(?<!\.test|\.test-support|\.d)\.ts$/.test(file))
  .filter((file) => /\b(?:registrar|\w+Tool)\(/.test(readFileSync(join(projectDir, file), 'utf8')));

const api = new API({ cwd: projectDir });
const [project] = api.createSnapshot({ openProjects: [join(projectDir, 'tsconfig.json')] }).getProjects();
if (!project) throw new Error('tsconfig.json cannot be read.');
const { checker, program } = project;
const problems: string[] = [];

/** The method or tool that is being looked at. */
let current = '';
/** By parameter, what becomes of it there. */
const known = new Map<Node, Use>();
const knownInner = new Map<Node, Use>();

for (const file of files) {
  const source = program.getSourceFile(join(projectDir, file));
  if (!source) continue;
  walk(source, (node) => {
    if (!isCallExpression(node) || !isIdentifier(node.expression)) return;
    const { expression, arguments: given } = node;
    const takers = toolMakers.get(expression.text);
    if (takers && given[0]) checkTool(file, given[0], takers);
    if (expression.text === 'registrar' && given[0] && given[1]) checkMethods(file, given[0], given[1]);
  });
}
api.close();
if (problems.length > 0) {
  console.error(problems.join('\n'));
  process.exitCode = 1;
}

function checkMethods(file: string, family: Expression, table: Expression): void {
  const rows = new Map(objectsOf(table).flatMap(propertiesOf));
  for (const contract of checker.getTypeAtLocation(family).getProperties()) {
    const fields = checker.getTypeOfSymbol(contract).getProperty('fields');
    const row = rows.get(contract.name);
    const served = row ? objectsOf(row) : [];
    if (!fields || served.length === 0) problems.push(`${file}: the row of ${contract.name} cannot be read.`);
    else {
      const declared = checker.getTypeOfSymbol(fields).getProperties();
      for (const takers of methodTakers) check(file, contract.name, declared, served, takers);
    }
  }
}

function checkTool(file: string, tool: Expression, takers: Record<string, number>): void {
  const own = new Map(propertiesOf(tool));
  const [name, fields] = [own.get('name'), own.get('fields')];
  // One that makes tools of its own names no fields.
  if (name && fields) check(file, nameOf(name), checker.getTypeAtLocation(fields).getProperties(), [tool], takers);
}

function check(
  file: string,
  name: string,
  fields: readonly Named[],
  served: readonly Node[],
  takers: Record<string, number>,
): void {
  const rows = served.flatMap(propertiesOf);
  const isForSome = !('run' in takers);
  if (isForSome && !rows.some(([key]) => key in takers)) return;
  const useOf = (within?: string): Use => {
    current = name;
    known.clear();
    knownInner.clear();
    const use: Use = { read: new Set(), within, inner: { read: new Set() } };
    for (const [key, value] of rows) {
      if (key === 'reasonArg') use.read.add(nameOf(value));
      const index = takers[key];
      if (index !== undefined) for (const taker of functionsOf(value)) add(use, useBy(taker, index, use));
    }
    return use;
  };
  const use = useOf();
  if (use.isWhole || (isForSome && use.isListed)) return;
  const tell = (field: string) =>
    problems.push(`${file}: nothing reads "${field}" of ${name}. Heed it, or take it out.`);
  for (const field of fields) {
    const read = readOf(field);
    if (!read || read.flags & TypeFlags.Undefined) continue;
    if (!use.read.has(field.name)) tell(field.name);
    const inner = recordsIn(read);
    const { inner: innerUse } = inner.length > 0 ? useOf(field.name) : {};
    if (!innerUse || innerUse.isWhole) continue;
    for (const one of inner) if (!innerUse.read.has(one.name)) tell(`${field.name}.${one.name}`);
  }
}

/** What a handler gets of a field: undefined where its declaration says so (`Field.unread`). */
function readOf(field: Named): Type | undefined {
  const reader = checker.getTypeOfSymbol(field).getProperty('read');
  const [signature] = reader ? checker.getSignaturesOfType(checker.getTypeOfSymbol(reader), SignatureKind.Call) : [];
  return signature?.getReturnType();
}

/** The fields of an object, or of each in a list. */
function recordsIn(read: Type): readonly Named[] {
  const given = checker.getNonNullableType(read);
  const one = itemOf(given) ?? given;
  return one.flags & (TypeFlags.Object | TypeFlags.Intersection) ? one.getProperties() : [];
}

function itemOf(type: Type): Type | undefined {
  return checker.isArrayLikeType(type) ? checker.getIndexInfosOfType(type)[0]?.valueType : undefined;
}

/** What a function does with one of its arguments. */
function useBy(taker: Taker, index: number, { within, inner }: Use): Use {
  const parameter = taker.parameters[index];
  if (!parameter) return { read: new Set() };
  const level = inner ? known : knownInner;
  const before = level.get(parameter);
  if (before) return before;
  const use: Use = { read: new Set(), within, inner };
  level.set(parameter, use);
  if (parameter.dotDotDotToken) leaveWhole(use);
  else takeFrom(parameter.name, taker, use);
  return use;
}

/** A name or a pattern that holds the fields. */
function takeFrom(name: BindingName, scope: Node, use: Use): void {
  if (isIdentifier(name)) {
    walk(scope, (node) => {
      if (node !== name && isIdentifier(node) && node.text === name.text && isValue(node)) follow(node, scope, use);
    });
  } else if (isObjectBindingPattern(name)) {
    for (const element of name.elements) {
      if (element.dotDotDotToken && element.name) takeFrom(element.name, scope, use);
      else if (element.name) {
        const inner = take(nameOf(element.propertyName ?? element.name), use);
        if (inner) takeFrom(element.name, scope, inner);
      }
    }
  } else for (const { name: part } of name.elements) if (part) takeFrom(part, scope, use);
}

/** Gives the use of what is in the field, if that is looked for. */
function take(name: string, { read, within, inner }: Use): Use | undefined {
  read.add(name);
  return name === within ? inner : undefined;
}

function isValue(node: Node): boolean {
  const { parent } = node;
  if (isTypePredicateNode(parent) || isTypeOfExpression(parent)) return false;
  if (isBindingElement(parent)) return parent.initializer === node;
  return isShorthandPropertyAssignment(parent) || !('name' in parent && parent.name === node);
}

function follow(value: Node, scope: Node, use: Use): void {
  const { parent } = value;
  if (isPropertyAccessExpression(parent)) followProperty(parent, scope, use);
  else if (isForOfStatement(parent) && isVariableDeclarationList(parent.initializer))
    for (const { name } of parent.initializer.declarations) takeFrom(name, scope, use);
  else if (isElementAccessExpression(parent) && parent.expression === value) takeKey(parent.argumentExpression, use);
  else if (isBinaryExpression(parent) && parent.operatorToken.kind === SyntaxKind.InKeyword) takeKey(parent.left, use);
  else if (isVariableDeclaration(parent)) takeFrom(parent.name, scope, use);
  else if (isSpreadAssignment(parent)) follow(parent.parent, scope, use);
  else if (isCallExpression(parent)) followCall(parent, value, scope, use);
  else if (isReturnStatement(parent) || isArrowFunction(parent)) use.isReturned = true;
  else if (isAsked(value)) return;
  else if (isSameValue(parent) || isBinaryExpression(parent) || isConditionalExpression(parent))
    follow(parent, scope, use);
  else if (!isExpressionStatement(parent)) leave(value, use);
}

/** It is only asked whether there is something. */
function isAsked(value: Node): boolean {
  const { parent } = value;
  if (isConditionalExpression(parent)) return parent.condition === value;
  if (isIfStatement(parent)) return parent.expression === value;
  if (!isBinaryExpression(parent)) return isPrefixUnaryExpression(parent);
  const sign = parent.operatorToken.kind;
  return sign === SyntaxKind.AmpersandAmpersandToken ? parent.left === value : comparisons.has(sign);
}

function followProperty(access: PropertyAccessExpression, scope: Node, use: Use): void {
  const { name, parent } = access;
  const isOfItems = !use.inner && isCallExpression(parent) && parent.expression === access;
  if (isOfItems) {
    if (!withItems.has(name.text)) leaveWhole(use);
    for (const taker of parent.arguments.flatMap(functionsOf)) add(use, useBy(taker, 0, use));
    if (sameItems.has(name.text)) follow(parent, scope, use);
  } else {
    const inner = take(name.text, use);
    if (inner) follow(access, scope, inner);
  }
}

function takeKey(key: Node, use: Use): void {
  const type = checker.getTypeAtLocation(key);
  for (const one of isUnionType(type) ? type.getTypes() : [type]) {
    if (isStringLiteralType(one)) leaveIn(one.value, use);
    else leaveWhole(use);
  }
}

function followCall(call: CallExpression, value: Node, scope: Node, use: Use): void {
  const { expression, arguments: given } = call;
  const name = expression.getText().split('.').slice(-2).join('.');
  const called = isIdentifier(expression) ? declarationOf(expression) : undefined;
  const isGiven = called !== undefined && (isParameterDeclaration(called) || isBindingElement(called));
  const functions = isGiven || readsNothing.has(name) || copies.has(name) ? [] : functionsOf(expression);
  if (name === 'rejectUnknownParams') use.isListed = true;
  if (isGiven) use.isHandedOn = true;
  else if (copies.has(name)) follow(call, scope, use);
  else if (name === 'Object.entries' || name === 'Object.values') leaveWhole(use);
  else if (functions.length === 0 && !readsNothing.has(name)) leave(value, use);
  for (const taker of functions) {
    const inside = useBy(taker, given.indexOf(value as Expression), use);
    const { isReturned, isHandedOn } = inside;
    add(use, inside);
    if (isReturned) follow(call, scope, use);
    const others = isHandedOn ? given.filter((one) => one !== value) : [];
    for (const other of others.flatMap(functionsOf)) add(use, useBy(other, 0, use));
  }
}

function leave(value: Node, use: Use): void {
  const { parent } = value;
  const field = isShorthandPropertyAssignment(parent)
    ? checker.getContextualType(parent.parent as Expression)?.getProperty(nameOf(parent.name))
    : undefined;
  const place = field ? checker.getTypeOfSymbol(field) : checker.getContextualType(value as Expression);
  const given = place && checker.getNonNullableType(place);
  const one = given && ((!use.inner && itemOf(given)) || given);
  // A list's call has all arguments, so that it can be repeated, and reads one.
  const isOpen = one && !use.inner && checker.getIndexInfosOfType(one).length > 0;
  const wanted = one && !isOpen ? one.getProperties() : [];
  if (wanted.length === 0) leaveWhole(use);
  for (const { name } of wanted) leaveIn(name, use);
}

function leaveIn(name: string, use: Use): void {
  const inner = take(name, use);
  if (inner) inner.isWhole = true;
}

function leaveWhole(use: Use): void {
  use.isWhole = true;
  if (use.inner) use.inner.isWhole = true;
}

function add(use: Use, { read, isWhole, isListed }: Use): void {
  for (const name of read) use.read.add(name);
  if (isWhole) use.isWhole = true;
  if (isListed) use.isListed = true;
}

/** The functions that a value may be. One that is made by a call is also what that call was given. */
function functionsOf(value: Node): Taker[] {
  if (isTaker(value)) return [value];
  if (isSameValue(value)) return functionsOf(value.expression);
  if (isConditionalExpression(value)) return [value.whenTrue, value.whenFalse].flatMap(functionsOf);
  if (isCallExpression(value)) {
    const made = functionsOf(value.expression).flatMap(returnedBy);
    return [...made, ...value.arguments].flatMap(functionsOf);
  }
  if (isElementAccessExpression(value)) {
    const all = objectsOf(value.expression).flatMap(propertiesOf);
    const own = all.filter(([name]) => name === current);
    return (own.length > 0 ? own : all).flatMap(([, one]) => functionsOf(one));
  }
  const declared = isIdentifier(value) || isPropertyAccessExpression(value) ? declarationOf(value) : undefined;
  if (!declared) return [];
  if (isTaker(declared)) return [declared];
  const isHeld = isVariableDeclaration(declared) || isPropertyAssignment(declared);
  return isHeld && declared.initializer ? functionsOf(declared.initializer) : [];
}

function isTaker(node: Node): node is Taker {
  if (isArrowFunction(node) || isFunctionExpression(node)) return true;
  return (isFunctionDeclaration(node) || isMethodDeclaration(node)) && node.body !== undefined;
}

function isSameValue(node: Node) {
  return (
    isParenthesizedExpression(node) ||
    isAsExpression(node) ||
    isSatisfiesExpression(node) ||
    isNonNullExpression(node) ||
    isAwaitExpression(node)
  );
}

function returnedBy({ body }: Taker): Node[] {
  if (!body || body.kind !== SyntaxKind.Block) return body ? [body] : [];
  const found: Node[] = [];
  const search = (node: Node): void => {
    if (isReturnStatement(node) && node.expression) found.push(node.expression);
    else if (!isTaker(node)) node.forEachChild(search);
  };
  search(body);
  return found;
}

/** The object literals that a value may be. */
function objectsOf(value: Node): Node[] {
  if (isObjectLiteralExpression(value)) return [value];
  if (isSameValue(value)) return objectsOf(value.expression);
  if (isTaker(value)) return returnedBy(value).flatMap(objectsOf);
  if (isCallExpression(value)) return functionsOf(value.expression).flatMap(objectsOf);
  const declared = isIdentifier(value) ? declarationOf(value) : undefined;
  return declared && isVariableDeclaration(declared) && declared.initializer ? objectsOf(declared.initializer) : [];
}

function propertiesOf(object: Node): [string, Node][] {
  if (!isObjectLiteralExpression(object)) return [];
  return object.properties.flatMap((one): [string, Node][] => {
    if (isSpreadAssignment(one)) return objectsOf(one.expression).flatMap(propertiesOf);
    if (isPropertyAssignment(one)) return [[nameOf(one.name), one.initializer]];
    return one.name ? [[nameOf(one.name), isShorthandPropertyAssignment(one) ? one.name : one]] : [];
  });
}

function nameOf(name: Node): string {
  return isStringLiteral(name) ? name.text : name.getText();
}

function declarationOf(name: Node): Node | undefined {
  const { parent } = name;
  const symbol = isShorthandPropertyAssignment(parent)
    ? checker.getShorthandAssignmentValueSymbol(parent)
    : checker.getSymbolAtLocation(name);
  const meant = symbol && symbol.flags & SymbolFlags.Alias ? checker.getAliasedSymbol(symbol) : symbol;
  return meant?.valueDeclaration?.resolve(project);
}

function walk(node: Node, visit: (node: Node) => void): void {
  visit(node);
  node.forEachChild((child) => walk(child, visit));
}

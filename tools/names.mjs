import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';
import { parseSync } from 'vite';

/**
 * Finds names that nothing answers to: a button whose action doesn't exist, or is in a file that is not loaded yet, does
 * nothing, without any error. The compiler can't tell, since markup is text.
 */

const START = 'src/app/modules.ts';

/** The registered names with their files. These are not registered: `dispatch.ts` handles them; assets have no printed form. */
const registered = {
  ACT: new Map([['nav', START]]),
  ON: new Map([['search', START]]),
  VIEWS: new Map(),
  FORMS: new Map([['asset', START]]),
};

/** The registry in which an attribute, a property or a parameter of this name is looked up. */
const ATTRIBUTES = { 'data-a': 'ACT', 'data-enter': 'ACT', 'data-on': 'ON', 'data-a="go" data-r': 'VIEWS' };
const PROPERTIES = { action: 'ACT', click: 'ACT', editor: 'ACT', enter: 'ACT', open: 'ACT', on: 'ON' };
const PARAMETERS = { action: 'ACT', route: 'VIEWS' };

/** Functions with other parameters: the position of the name. */
const CALLS = {
  act: [0, 'ACT'],
  actionsOnDemand: [1, 'ACT'],
  go: [0, 'VIEWS'],
  onDemand: [0, 'VIEWS'],
  printBtns: [0, 'FORMS'],
  viewFoot: [0, 'FORMS'],
};

/** All files, as lists of the nodes of their syntax trees. */
const files = new Map();
for (const name of readdirSync('src', { recursive: true })) {
  const file = join('src', name.replaceAll('\\', '/'));
  if (!/\.ts$/.test(file) || /\.(test|bench)\.ts$|^src\/widget\//.test(file)) continue;
  files.set(file, nodesOf(parseSync(file, readFileSync(file, 'utf8')).program));
}

function nodesOf(value, nodes = []) {
  if (value.type) nodes.push(value);
  for (const part of Object.values(value)) if (part && typeof part === 'object') nodesOf(part, nodes);
  return nodes;
}

/** The imports of each file, without those of types alone. */
const imports = new Map();
for (const [file, nodes] of files)
  imports.set(
    file,
    nodes
      .filter(({ type, source, importKind }) => /^(Im|Ex)port.*Declaration$/.test(type) && source && importKind !== 'type')
      .map(({ source, specifiers = [] }) => ({ from: join(dirname(file), source.value), specifiers }))
      .filter(({ from }) => files.has(from)),
  );

/** The names that an expression can give, as far as they are written there. */
function namesGivenBy(node) {
  if (node?.type === 'Literal') return typeof node.value === 'string' && /^[\w:-]+$/.test(node.value) ? [node.value] : [];
  if (node?.type === 'ConditionalExpression') return [...namesGivenBy(node.consequent), ...namesGivenBy(node.alternate)];
  // The name of a handler of fields is followed by a colon and an argument.
  if (node?.type === 'TemplateLiteral') return node.quasis[0].value.raw.match(/^\w+(?=:)/) ?? [];
  return [];
}

/** The functions of a file that take a name as parameter: its position and its registry. */
function takersIn(nodes) {
  const takers = new Map();
  for (const node of nodes) {
    const made = node.type === 'VariableDeclarator' ? node.init : node;
    if (!made?.params || !node.id) continue;
    const parameters = made.params.map((parameter) => parameter.left ?? parameter);
    const at = parameters.findIndex(
      ({ name, typeAnnotation }) => PARAMETERS[name] && typeAnnotation?.typeAnnotation.type === 'TSStringKeyword',
    );
    takers.set(node.id.name, at < 0 ? undefined : [at, PARAMETERS[parameters[at].name]]);
  }
  return takers;
}
const takers = new Map([...files].map(([file, nodes]) => [file, takersIn(nodes)]));

/** The same for all functions that a file can call. */
function callable(file) {
  const imported = imports
    .get(file)
    .flatMap(({ from, specifiers }) =>
      specifiers.map(({ local, imported }) => [local?.name, takers.get(from).get(imported?.name)]),
    );
  return new Map([...Object.entries(CALLS), ...imported.filter(([, taker]) => taker), ...takers.get(file)]);
}

/** The names that a piece of markup looks up, each with its registry. */
function* namesInMarkup({ quasis, expressions }) {
  for (const [index, { value }] of quasis.entries())
    for (const [, attribute, name, end] of value.raw.matchAll(/ (data-a="go" data-r|data-\w+)="([\w-]*)(.?)/gs)) {
      // Without an end, the name goes on with an expression.
      const names = name ? (end ? [name] : []) : namesGivenBy(expressions[index]);
      if (ATTRIBUTES[attribute]) yield [ATTRIBUTES[attribute], names];
    }
}

/** The same for any part of a program. */
function* namesIn(node, functions) {
  const { type, callee, arguments: given, key, value } = node;
  if (type === 'TemplateLiteral') yield* namesInMarkup(node);
  if (type === 'Property' && PROPERTIES[key.name]) yield [PROPERTIES[key.name], namesGivenBy(value.elements?.[0] ?? value)];
  if (type !== 'CallExpression') return;
  const [at, registry] = functions.get(callee.name) ?? [];
  if (registry) yield [registry, (given[at]?.elements ?? [given[at]]).flatMap(namesGivenBy)];
  if (registered[callee.object?.name] && callee.property.name !== 'add') yield [callee.object.name, namesGivenBy(given[0])];
}

/** Actions whose file is loaded by the first click. */
const announced = new Set();

/** What the page starts with, and the files that it loads later. */
const parts = new Set([START]);

for (const [file, nodes] of files)
  for (const { type, callee, arguments: given, source } of nodes) {
    if (type === 'ImportExpression' && files.has(join(dirname(file), source.value ?? '')))
      parts.add(join(dirname(file), source.value));
    if (type !== 'CallExpression') continue;
    if (callee.name === 'actionsOnDemand') for (const { value } of given[1].elements ?? []) announced.add(value);
    if (!registered[callee.object?.name] || callee.property.name !== 'add') continue;
    for (const { key } of given.at(-1).properties ?? []) registered[callee.object.name].set(key?.name ?? key?.value, file);
  }

const isInstalled = ({ specifiers }) => specifiers.some(({ imported }) => imported?.name === 'install');

/** A file with all that it imports, directly or not, or with all that it installs. */
function reached(file, isFollowed = () => true, found = new Set()) {
  if (found.has(file)) return found;
  found.add(file);
  for (const next of imports.get(file)) if (isFollowed(next)) reached(next.from, isFollowed, found);
  return found;
}
const installedAtStart = reached(START, isInstalled);
const loaded = [...parts].map((part) => ({ code: reached(part), installed: reached(part, isInstalled) }));

/** What is wrong with the use of a name in a file, if anything. */
function fault(file, registry, name) {
  const home = registered[registry].get(name);
  if (!home) return `no module adds it to ${registry}`;
  if (registry === 'VIEWS' || announced.has(name) || installedAtStart.has(home)) return undefined;
  const isMissing = loaded.some(({ code, installed }) => code.has(file) && !installed.has(home));
  return isMissing && `${home}, which adds it, may not be loaded yet: announce it with actionsOnDemand`;
}

for (const [file, nodes] of files) {
  const functions = callable(file);
  for (const node of nodes)
    for (const [registry, names] of namesIn(node, functions))
      for (const name of names.map((name) => name.split(':')[0])) {
        const reason = fault(file, registry, name);
        if (!reason) continue;
        console.log(`${file} names "${name}", but ${reason}`);
        process.exitCode = 1;
      }
}

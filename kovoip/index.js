'use strict';

module.exports = require('./kovoip.node');

// Never runs: `import` reads the names here.
0 && (module.exports = { @function_names@, @enum_names@ });

// The numbers by name, as index.d.ts has them. Who goes through the functions doesn't meet them.
for (const [name, numbers] of Object.entries({@enums@}))
  Object.defineProperty(module.exports, name, { value: Object.freeze(numbers), configurable: true });

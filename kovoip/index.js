'use strict';

module.exports = require('./kovoip.node');

// Never runs: `import` reads the functions' names here.
0 && (module.exports = { @function_names@ });

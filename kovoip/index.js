'use strict';

module.exports = require('./kovoip.node');

/** The Rithmic sign-in that the simulated connector remembers for the demo installation. */
export const demoRithmicLogin = { username: 'demo-rithmic', system: 'LucidTrading', orders: true };

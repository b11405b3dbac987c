/*
 * For scripts that `runInChildProcess` starts. `input` is the input that the server has passed. `sendResult` sends the script's result
 * to the server, which then ends this process.
 */

export const input = await new Promise((arrived) => process.once('message', arrived))

export const sendResult = (result) => process.send({ result })

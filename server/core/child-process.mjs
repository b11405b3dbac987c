/*
 * For scripts that `runInChildProcess` starts. `given` is the input that the server has passed. `answer` sends the script's result
 * to the server, which then ends this process.
 */

export const given = await new Promise((arrived) => process.once('message', arrived))

export const answer = (is) => process.send({ is })

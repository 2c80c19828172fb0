// Threads that run tasks in the order in which they were handed over. With one thread it is a serial worker.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

struct ZarThreadPool;

/// Dropping the last reference stops the pool.
std::shared_ptr<ZarThreadPool> ZarThreadPoolConstruct(const std::string& name, unsigned threads, std::size_t capacity);

/// Never waits: false when `capacity` tasks are waiting already, or after the stop.
bool ZarThreadPoolExecute(ZarThreadPool& pool, std::function<void()> task);

/// Runs the tasks that are waiting and returns when all are done. Called from one of them, it returns at once and the
/// others still run.
void ZarThreadPoolStop(ZarThreadPool& pool);

/// Waits for threads that have been told to end. When the caller is one of them, they are left to end by themselves.
void ZarThreadsEnd(std::vector<std::thread>& threads);

/// Gives the calling thread the name that debuggers and `top -H` show (its first fifteen characters).
void ZarThreadSetName(const std::string& name);
